/*
 * Serves two groups of calls on the router: one for opening at login, one for the entries of apps
 * and command. An entry that the system doesn't have is null, which reads as null and makes a
 * change fail. Changes of all entries share one queue, and each setter answers with a fresh
 * reading once its change is done.
 */
import { type SystemEntries, systemIntegrationChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { ShellSystemEntries, SystemEntry } from '../../../shell/types'
import { requireBoolean, requireEnum, requireObject } from '../arguments'
import type { Router } from '../router'

/** Lets the settings see and change the entries by which the system opens the app. */
export function serveSystemEntries(router: Router, entries: ShellSystemEntries): { dispose(): void } {
  const { loginItem, systemEntries } = systemIntegrationChannels
  const { apps, command, login } = entries

  const readLogin = async () => (login ? { openAtLogin: await login.isOn() } : null)
  const read = async (): Promise<SystemEntries> => ({
    apps: apps && (await apps.isOn()),
    command: command && { ...command.place, isOn: await command.isOn() },
  })
  /** One after another: a change takes seconds, and the last one counts. */
  const inOrder = createWorkQueue()
  // A missing entry throws before anything is queued; both callers are async, so it reaches them
  // as a rejection.
  function change(entry: SystemEntry | null, isOn: boolean): Promise<void> {
    if (!entry) throwIpcError('UNSUPPORTED_CAPABILITY', 'this system has no such entry')
    return inOrder(() => entry.set(isOn))
  }

  const dispose = router.serve(
    { loginItem, systemEntries },
    {
      loginItem: {
        get: readLogin,
        async set(_caller, settings) {
          const { openAtLogin } = requireObject(settings, 'settings')
          await change(login, requireBoolean(openAtLogin, 'openAtLogin'))
          return readLogin()
        },
      },
      systemEntries: {
        get: read,
        // The name is checked before it serves as a key, so `login` or `renew` can't be reached
        // through this call.
        async set(_caller, entry, isOn) {
          const name = requireEnum(entry, ['apps', 'command'], 'entry')
          await change(entries[name], requireBoolean(isOn, 'isOn'))
          return read()
        },
      },
    },
  )
  return { dispose }
}
