import fs from 'node:fs'
import readline from 'node:readline'
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { findSegments } from '../pastSessions/codexRecords'
import { AppServerError } from './appServer/appServerClient'
import type { AppServerHost } from './appServer/appServerHost'
import type { CodexThread } from './appServer/protocol'

/** Of a long conversation the newest part. */
const MAX_CHARACTERS = 200_000
const MAX_PICTURES = 20
const CUT_OFF = '\n[The rest of this message was left out here.]'
/** What Codex tells the model by itself, and will tell it again. */
const OF_CODEX = /^(?:<(?:environment_context|user_instructions|skills_instructions|turn_aborted)\b|# AGENTS\.md)/

/** What the user or the agent has said. */
export interface Said {
  readonly role: 'user' | 'assistant'
  readonly text: string
}

/** What a record holds of a thread: words, and what tools were asked and have answered. */
export interface Recorded {
  readonly role: Said['role'] | 'tool'
  readonly text: string
  /** As another thread takes it up. */
  readonly item?: JsonRecord
}

/**
 * What was said in a thread; nothing when this process doesn't know the thread. Its turns would lack what the thread has
 * taken up from another one.
 */
export async function readHistory(host: AppServerHost, threadId: string): Promise<readonly Recorded[] | undefined> {
  const { codexHome } = await host.ensureStarted()
  const { path } = await host
    .request<{ thread: CodexThread }>('thread/read', { threadId, includeTurns: false })
    .then(({ thread }) => thread)
    .catch((error): Partial<CodexThread> => {
      if (error instanceof AppServerError) return {}
      throw error
    })
  if (!path || !fs.existsSync(path)) return undefined
  const said: Recorded[] = []
  let length = 0
  for (const { file, endOrdinal } of findSegments(codexHome, path)) {
    for await (const line of readline.createInterface({ input: fs.createReadStream(file) })) {
      const record = line.includes('"response_item"') ? parseJsonRecord(line) : undefined
      if (typeof record?.ordinal === 'number' && record.ordinal >= endOrdinal) break
      const message = readItem(record)
      if (!message) continue
      said.push(message)
      length += message.text.length
      while (length - (said[0]?.text.length ?? 0) >= MAX_CHARACTERS) length -= said.shift()?.text.length ?? 0
    }
  }
  return said
}

/** The same without the user's last messages, which are said again. */
export async function readHistoryBefore(host: AppServerHost, threadId: string, saidAgain: number) {
  const said = await readHistory(host, threadId)
  const answered = (said?.findLastIndex(({ role }) => role !== 'user') ?? -1) + 1
  return said?.slice(0, Math.max(answered, said.length - saidAgain))
}

const CALLS: readonly unknown[] = ['function_call', 'custom_tool_call', 'local_shell_call']
const OUTPUTS: readonly unknown[] = ['function_call_output', 'custom_tool_call_output']

function readItem({ type, payload }: JsonRecord = {}): Recorded | undefined {
  if (type !== 'response_item' || !isRecord(payload)) return undefined
  if (payload.type === 'message') return readMessage(payload)
  if (!CALLS.includes(payload.type) && !OUTPUTS.includes(payload.type)) return undefined
  // Ids count only for the service that gave them.
  const { id: _, internal_chat_message_metadata_passthrough: __, ...item } = payload
  const { output = payload.arguments ?? payload.input } = payload
  return { role: 'tool', text: typeof output === 'string' ? output : '', item }
}

function readMessage({ role, content }: JsonRecord): Recorded | undefined {
  if ((role !== 'user' && role !== 'assistant') || !Array.isArray(content)) return undefined
  const parts = content.filter(isRecord).filter((part) => typeof part.text !== 'string' || !OF_CODEX.test(part.text))
  const text = parts.flatMap((part) => (typeof part.text === 'string' ? part.text : [])).join('\n')
  const hasPictures = parts.some((part) => part.type === 'input_image')
  if (!text && !hasPictures) return undefined
  return { role, text, ...(hasPictures && { item: { type: 'message', role, content: parts } }) }
}

/** As another thread takes it up. Of the oldest message that still has some room, the beginning. */
export function toHistoryItems(said: readonly Recorded[]): readonly JsonRecord[] {
  let room = MAX_CHARACTERS
  let pictures = MAX_PICTURES
  const kept = said.toReversed().flatMap(({ role, text, item }): JsonRecord[] => {
    if (room <= 0) return []
    const isCut = text.length > room
    const part = isCut ? `${text.slice(0, room)}${CUT_OFF}` : text
    room -= text.length
    if (role === 'tool') return isCut ? [] : [item ?? {}]
    if (item && !isCut && pictures > 0) {
      pictures -= 1
      return [item]
    }
    return part
      ? [{ type: 'message', role, content: [{ type: role === 'user' ? 'input_text' : 'output_text', text: part }] }]
      : []
  })
  return withWholeCalls(kept.reverse())
}

/** No service takes a call without its answer, or an answer without its call. */
function withWholeCalls(items: readonly JsonRecord[]): readonly JsonRecord[] {
  const idsOf = (types: readonly unknown[]) =>
    new Set(items.filter(({ type }) => types.includes(type)).map(({ call_id }) => call_id))
  const [called, answered] = [idsOf(CALLS), idsOf(OUTPUTS)]
  return items.filter(({ call_id: id }) => id === undefined || (called.has(id) && answered.has(id)))
}
