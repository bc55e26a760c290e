import type { QueuedAgentInput, QueuedFile } from '@marnu/maker-shared/inputQueue'
import type { AgentContentBlock, AgentUserMessage } from '../types'
import type { QueueEntry } from './state'

const SENT_BEFORE =
  'You may have received the following message before. If so, go on where you left off instead of starting over.'
const STOPPED = 'The following message of mine was stopped and may not have reached you. Take it as context only.'
const INTERRUPTED = 'You were interrupted before you answered this message of mine, and it may not have reached you:'
const NEWEST = 'My message now:'

/** A command is recognised only at the very start of a message, so nothing may stand before it. */
export function isAgentCommand({ text }: QueuedAgentInput): boolean {
  return text.trimStart().startsWith('/')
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
  const parts = earlier.flatMap(({ item: { text }, isStopped }) => [isStopped ? STOPPED : INTERRUPTED, text])
  if (background) parts.unshift(background)
  if (parts.length) parts.push(NEWEST)
  if (mayHaveArrived && !isAgentCommand(item)) parts.push(SENT_BEFORE)
  const text = [...parts, item.text, ...(references ? [references] : [])].join('\n\n')
  const files = [...earlier.map((entry) => entry.item), item].flatMap((input) => (input.files ?? []).flatMap(toBlock))
  return { type: 'user', content: files.length ? [...(text ? [{ type: 'text', text } as const] : []), ...files] : text }
}

function toBlock({ kind, path, url, mimeType }: QueuedFile): AgentContentBlock[] {
  if (path === undefined) return []
  const about = { path, ...(mimeType && { mimeType }) }
  return [kind === 'image' ? { type: 'image', ...about, ...(url && { managedUrl: url }) } : { type: 'file', ...about }]
}
