/*
 * Keeps one switch, whether the user wants to hear of finished turns, as JSON in the user data
 * folder; the handlers on the router and the plain readers use the same store definition, so they
 * share its default and its reading of odd values.
 */
import path from 'node:path'
import { settingsChannels } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import { requireBoolean } from '../foundation/arguments'
import { createLogger } from '../foundation/logger'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'
import type { Router } from '../foundation/router'

const settingsFile = (userDataDir: string) =>
  createOverrideSettingsFile<{ readonly enabled: boolean }>({
    filePath: () => path.join(userDataDir, 'turn-notification-settings.json'),
    defaults: { enabled: true },
    // Only a stored false turns it off: a missing key, an enabled of 0 or a value that is no
    // record reads as on.
    normalize: (value) => ({ enabled: !isRecord(value) || value.enabled !== false }),
    log: createLogger('settings'),
    label: 'turn notification',
  })

/** For whoever has something else to tell. */
export const wantsNotifications = (userDataDir: string): boolean => settingsFile(userDataDir).read().enabled

/** Whether the user wants to be told. */
export function createNotificationSettings(userDataDir: string, router: Pick<Router, 'serve'>) {
  const store = settingsFile(userDataDir)
  const stop = router.serve(settingsChannels.turnNotifications, {
    getEnabled: () => store.read().enabled,
    setEnabled: (_caller, enabled) => store.writePatch({ enabled: requireBoolean(enabled, 'enabled') }),
  })
  return { isEnabled: () => store.read().enabled, dispose: stop }
}
