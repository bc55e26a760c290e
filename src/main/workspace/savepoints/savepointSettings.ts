/*
 * Turns whatever was stored into valid settings, with `existing-git` for an unknown mode or a
 * value that is no record.
 */
import { GIT_SAFETY_MODES, type GitSafetySettings } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'

const DEFAULT_MODE: GitSafetySettings['mode'] = 'existing-git'

/** Any stored value as valid settings. Older versions kept a switch. */
export function normalizeGitSafetySettings(value: unknown): GitSafetySettings {
  const { mode, autoSnapshotEnabled } = isRecord(value) ? value : {}
  // A switch set to false turns `existing-git` into `off`, but leaves `all-projects` as it is.
  if (typeof autoSnapshotEnabled === 'boolean' && (mode === undefined || mode === DEFAULT_MODE)) {
    return { mode: autoSnapshotEnabled ? 'all-projects' : 'off' }
  }
  return { mode: GIT_SAFETY_MODES.find((one) => one === mode) ?? DEFAULT_MODE }
}
