import { isUserSpeaking, mayJoin } from '@marnu/maker-shared/authority'
import { inertText, typedAgentText } from '@marnu/maker-shared/inertText'
import type { QueuedAgentInput, QueuedFile } from '@marnu/maker-shared/inputQueue'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { describeOtherSpeaker } from '@marnu/maker-shared/references/messageSource'
import type { AgentContentBlock, AgentUserMessage } from '../types'
import type { QueueEntry } from './state'

const SENT_BEFORE =
  'You may have received the following message before. If so, go on where you left off instead of starting over.'
const STOPPED = 'The following message of mine was stopped and may not have reached you. Take it as context only.'
const INTERRUPTED = 'You were interrupted before you answered this message of mine, and it may not have reached you:'
const INTERRUPTED_OTHER = 'You were interrupted before you answered this message, and it may not have reached you:'
const NEWEST = 'My message now:'
const NEWEST_OTHER = 'The message now:'

/** What a "/" or "@" in it does is meant: the user has typed it, for now or for when a schedule is due. */
export const isTyped = ({ authority: { speaker }, origin }: QueuedAgentInput): boolean =>
  speaker === 'user' || (speaker === 'app' && origin?.kind === 'scheduler')

/** The user says it, or the app that goes on for the user. */
export const isForUser = ({ authority }: QueuedAgentInput): boolean =>
  isUserSpeaking(authority) || (authority.speaker === 'app' && !authority.isUnasked)

/** A command is recognised only at the very start of a message, so nothing may stand before it. */
export function isAgentCommand(input: QueuedAgentInput): boolean {
  return isTyped(input) && input.text.trimStart().startsWith('/')
}

/**
 * Whether the agent hears of an earlier input together with this one: only from whoever said both, or when it goes on with
 * that. It never takes rights from this one.
 */
export function bringsAlong(input: QueuedAgentInput, earlier: QueuedAgentInput): boolean {
  const [by, earlierBy] = [input, earlier].map(
    ({ authority, origin, sharedTaskAuthor }) =>
      sharedTaskAuthor?.memberId ?? origin?.senderSessionId ?? authority.speaker,
  )
  const isOneVoice = by === earlierBy || (isForUser(input) && isForUser(earlier))
  return (isOneVoice || input.autoResume === true) && mayJoin(input.authority, earlier.authority)
}

/** What the agent reads beside the words of the user. */
export interface ToldBeside {
  /** Comes first. */
  readonly background?: string | null
  /** Comes last, as a command has to begin the message. */
  readonly references?: string | null
}

/** What the agent reads: the input, and before it those that it may not know of. */
export function toAgentMessage(
  { item, mayHaveArrived }: QueueEntry,
  earlier: readonly QueueEntry[],
  { background = null, references = null }: ToldBeside = {},
): AgentUserMessage {
  const parts = earlier.flatMap(({ item: before, isStopped }) => {
    const isOwn = isForUser(before) || !isForUser(item)
    return [isStopped ? STOPPED : isOwn ? INTERRUPTED : INTERRUPTED_OTHER, inertText(wordsOf(before))]
  })
  if (background) parts.unshift(inertText(background))
  if (parts.length) parts.push(isForUser(item) ? NEWEST : NEWEST_OTHER)
  if (mayHaveArrived && !isAgentCommand(item)) parts.push(SENT_BEFORE)
  const text = [...parts, wordsOf(item), ...(references ? [inertText(references)] : [])].join('\n\n')
  const files = [...earlier.map((entry) => entry.item), item].flatMap((input) => (input.files ?? []).flatMap(toBlock))
  return { type: 'user', content: files.length ? [...(text ? [{ type: 'text', text } as const] : []), ...files] : text }
}

/** What an input says, below who says it unless that is the user. */
function wordsOf(input: QueuedAgentInput): string {
  const { authority, text } = input
  if (authority.speaker === 'user') return typedText(input)
  if (isTyped(input)) return text
  const speaker = describeOtherSpeaker(input)
  return speaker ? `[${speaker}]\n${inertText(text)}` : inertText(text)
}

function typedText({ text, persistedContent }: QueuedAgentInput): string {
  const content = readPersistedUserContent(persistedContent)
  if (!content?.quotesEncoded && !content?.pastedTextRanges?.length) return text
  return typedAgentText(content)
}

function toBlock({ kind, path, url, mimeType }: QueuedFile): AgentContentBlock[] {
  if (path === undefined) return []
  const about = { path, ...(mimeType && { mimeType }) }
  return [kind === 'image' ? { type: 'image', ...about, ...(url && { managedUrl: url }) } : { type: 'file', ...about }]
}
