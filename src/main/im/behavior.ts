/*
 * Keeps the behaviour of the Telegram bot in one settings file in the given folder. Whatever comes
 * in passes through `normalizePatch`, which keeps only the usable fields. `normalize` fills the
 * gaps with the usual values, while `set` hands on just the fields that were given.
 */
import path from 'node:path'
import { IM_REACTIONS, type ImBehavior } from '@marnu/maker-shared/im'
import { recordOf } from '@marnu/maker-shared/records'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'
import type { Logger } from '../foundation/types'

export const USUAL_BEHAVIOR: ImBehavior = {
  ...{ emojiReactions: 'expressive', replyQuoteDm: true, replyQuoteGroup: true, groupActivation: [] },
}
/**
 * Of a longer list the last ones stay: of 503 groups the first three go.
 */
const MAX_GROUPS = 500

/** How the user's Telegram bot behaves. */
export function createBehavior(dir: string, log: Logger) {
  const file = createOverrideSettingsFile<ImBehavior>({
    ...{ filePath: () => path.join(dir, 'telegram-behavior.json'), defaults: USUAL_BEHAVIOR, normalize },
    ...{ log, label: 'behaviour of the Telegram bot' },
  })
  return {
    get: file.read,
    /** What is missing or can't be used stays as it is. */
    set: (patch: unknown): void => file.writePatch(normalizePatch(patch)),
    /** The next bot begins as usual: it is in other groups. */
    forget: (): void => file.writePatch(USUAL_BEHAVIOR),
  }
}

const normalize = (value: unknown): ImBehavior => ({ ...USUAL_BEHAVIOR, ...normalizePatch(value) })

/**
 * A field that can't be used is left out and not set to undefined, which would overwrite the usual
 * value in the spread of `normalize`.
 */
function normalizePatch(value: unknown): Partial<ImBehavior> {
  const { emojiReactions, replyQuoteDm, replyQuoteGroup, groupActivation } = recordOf(value)
  const reactions = IM_REACTIONS.find((known) => known === emojiReactions)
  // An id is a string of a minus and up to 20 digits: '-100123' stays, '100123' and the number
  // -100123 go. A list without a usable id still counts as an empty list, whereas anything but a
  // list leaves the field out.
  const groups = Array.isArray(groupActivation)
    ? groupActivation.filter((id) => typeof id === 'string' && /^-\d{1,20}$/.test(id))
    : undefined
  return {
    ...(reactions && { emojiReactions: reactions }),
    ...(typeof replyQuoteDm === 'boolean' && { replyQuoteDm }),
    ...(typeof replyQuoteGroup === 'boolean' && { replyQuoteGroup }),
    ...(groups && { groupActivation: groups.slice(-MAX_GROUPS) }),
  }
}
