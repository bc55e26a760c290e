import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { isUsersOwn } from '@marnu/maker-shared/references/messageSource'
import { typedTextOf } from '@marnu/maker-shared/userTextParts'

const MAX_CHARS = 2000
const CUT = '\n[…]\n'
/** Without its beginning, a sentence may say the opposite. */
const PART_OF_SENTENCE = /^[^\n.!?。！？]*[\n.!?。！？]\s*/

/**
 * What the user typed, as the reviewer of permissions may rely on it. What was quoted is not the user's own, and a message
 * that somebody else wrote has no such words at all. Neither has one with a pasted text or a reference, of which the typed
 * words only say what to do with it.
 */
export function typedWords(input: QueuedAgentInput): string | undefined {
  if (!isUsersOwn(input) || input.imSource?.isForwarded) return undefined
  const content = readPersistedUserContent(input.persistedContent)
  if (!content) return undefined
  const { pastedTextRanges = [], sessionReferences = [], agentReferences = [] } = content
  if (pastedTextRanges.length || sessionReferences.length || agentReferences.length) return undefined
  const text = typedTextOf(content)
  if (text.length <= MAX_CHARS) return text
  const half = Math.floor((MAX_CHARS - CUT.length) / 2)
  return `${text.slice(0, half)}${CUT}${text.slice(-half).replace(PART_OF_SENTENCE, '')}`
}
