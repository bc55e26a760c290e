/*
 * Keeps the totals of dictation for the active owner in a settings file, and lets callers read,
 * add to, clear and price them. Changes go through `write`, which stores a patch and answers what
 * the file then reads as. Adding starts from the totals as they stand in the file.
 */
import {
  type Dictation,
  NO_VOICE_USAGE,
  readVoiceUsage,
  type VoiceUsage,
  withDictation,
} from '@marnu/maker-shared/voice/usage'
import type { Accounts } from '../accounts'
import { errorText } from '../foundation/errorCode'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'
import type { Logger } from '../foundation/types'

/** How long the owner has spoken, in a file of his. */
export function createVoiceStatistics(
  accounts: Pick<Accounts, 'ownerScopedUserDataPath' | 'activeOwnerScopeKey'>,
  log: Logger,
) {
  const file = createOverrideSettingsFile<VoiceUsage>({
    // A function, so the path is not fixed at the moment of creation.
    filePath: () => accounts.ownerScopedUserDataPath('voice-usage.json'),
    defaults: NO_VOICE_USAGE,
    normalize: readVoiceUsage,
    scopeKey: accounts.activeOwnerScopeKey,
    ...{ log, label: 'voice-usage' },
  })
  const write = (patch: Partial<VoiceUsage>): VoiceUsage => {
    file.writePatch(patch)
    return file.read()
  }
  return {
    read: file.read,
    // A failure ends in the log; the caller is not told.
    note(dictation: Dictation): void {
      try {
        write(withDictation(file.read(), dictation))
      } catch (error) {
        log.warn('a recording is not counted', { error: errorText(error) })
      }
    },
    /** The prices are no record of anything, and stay. */
    reset: () => write({ ...NO_VOICE_USAGE, pricePerHour: file.read().pricePerHour }),
    setPrice(service: string, perHour: number | null): VoiceUsage {
      // Takes the old price out first, so null deletes it: with { a: 1, b: 2 }, null for a writes
      // { b: 2 }.
      const { [service]: _, ...others } = file.read().pricePerHour
      return write({ pricePerHour: perHour === null ? others : { ...others, [service]: perHour } })
    },
  }
}
