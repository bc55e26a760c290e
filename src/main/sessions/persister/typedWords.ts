import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { userTextParts } from '@marnu/maker-shared/userTextParts'

const MAX_CHARS = 2000
const CUT = '\n[…]\n'

/**
 * What the user typed, as the reviewer of permissions may rely on it. What was pasted, quoted or referred to is not the
 * user's own, and a message that somebody else wrote has no such words at all.
 */
export function typedWords(input: QueuedAgentInput): string | undefined {
  const { autoResume, originalSyntheticTrigger, origin, persistedContent } = input
  if (autoResume || originalSyntheticTrigger || (origin && origin.kind !== 'desktop')) return undefined
  const content = readPersistedUserContent(persistedContent)
  if (!content) return undefined
  const { pastedTextRanges = [], sessionReferences = [], agentReferences = [] } = content
  if (pastedTextRanges.length || sessionReferences.length || agentReferences.length) return ''
  const typed = userTextParts(content).flatMap((part) => (part.type === 'text' ? part.text : []))
  const text = typed.join('\n').trim()
  if (text.length <= MAX_CHARS) return text
  const half = (MAX_CHARS - CUT.length) / 2
  return `${text.slice(0, Math.floor(half))}${CUT}${text.slice(-Math.floor(half))}`
}
