/*
 * Builds the desktop services from one set of dependencies. The finder of programs and the buses
 * are made first and shared by the services that need them; then encryption and the first answer
 * about the appearance are awaited side by side. The rest is put together without further waiting,
 * and dispose ends what was started here.
 */
import { createAppearance } from './appearance'
import { createBadge } from './badge'
import { createBuses } from './buses'
import { createClipboard } from './clipboard'
import { createDialogs } from './dialogs'
import { createEncryption } from './encryption'
import { createKeyStore } from './keyStore'
import { createNotifications } from './notifications'
import { createOpener } from './opener'
import { createPower } from './power'
import { createPrograms } from './programs'
import { createTray } from './tray'
import type { DesktopDeps, DesktopServices } from './types'

export { createOtherPrograms, type OtherPrograms } from './otherPrograms'
export { createTroubles } from './troubles'
export type { DesktopDeps, DesktopServices } from './types'

/** A desktop that is slow to tell its colours must not hold up the first window. */
const APPEARANCE_LIMIT_MS = 400

/** What the desktop around the windows offers. Ready at once on a machine that offers nothing. */
export async function createDesktopServices(deps: DesktopDeps): Promise<DesktopServices> {
  const programs = createPrograms(deps.env)
  const buses = createBuses(deps)
  // Made before the await below, so that its question is already under way while encryption is
  // prepared.
  const appearance = createAppearance(deps, buses)
  const power = createPower(deps, buses)
  // Encryption is awaited without a limit here, the appearance for 400 ms at most. The timer is
  // unref'd and so can't keep the process running.
  const [encryption] = await Promise.all([
    createEncryption(deps, createKeyStore(deps, programs, buses)),
    Promise.race([appearance.asked, new Promise((resolve) => setTimeout(resolve, APPEARANCE_LIMIT_MS).unref())]),
  ])
  return {
    dialogs: createDialogs(deps, programs, buses),
    opener: createOpener(deps, programs, buses),
    clipboard: createClipboard(deps, programs),
    notifications: createNotifications(deps, programs, buses),
    badge: createBadge(deps, buses),
    tray: createTray(deps, buses),
    appearance,
    power,
    encryption,
    // Loaded at the first call, which keeps the module out of the start.
    async systemEntries() {
      const { createSystemEntries } = await import('./systemEntries')
      return createSystemEntries(deps, programs)
    },
    // The buses go last, after the services that were given them.
    dispose() {
      encryption.dispose()
      appearance.dispose()
      power.dispose()
      buses.dispose()
    },
  }
}
