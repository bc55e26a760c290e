/*
 * Announces a count for the app's icon as a signal on the session bus, under an id made from the
 * application name. Without a bus nothing is sent, and an error thrown while sending ends up in
 * the log instead of with the caller.
 */
import type { ShellBadge } from '../types'
import type { Buses } from './buses'
import { desktopIdOf } from './desktopId'
import type { DesktopDeps } from './types'

/** The number at the app's icon in docks and task bars, as most Linux desktops draw it. */
export function createBadge({ applicationName, log }: DesktopDeps, buses: Buses): ShellBadge {
  return {
    // A count of 0 still goes out, with count-visible false, so that an earlier number disappears.
    async set(count) {
      const bus = await buses.session()
      try {
        bus?.emit({
          path: '/com/canonical/unity/launcherentry/1',
          interface: 'com.canonical.Unity.LauncherEntry',
          member: 'Update',
          signature: 'sa{sv}',
          body: [
            `application://${desktopIdOf(applicationName)}`,
            [
              ['count', ['x', count]],
              ['count-visible', ['b', count > 0]],
            ],
          ],
        })
      } catch (error) {
        log('warn', `the number at the app's icon was not set: ${error}`)
      }
    },
  }
}
