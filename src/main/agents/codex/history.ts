import fs from 'node:fs'
import readline from 'node:readline'
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { findSegments } from '../pastSessions/codexRecords'
import { AppServerError } from './appServer/appServerClient'
import type { AppServerHost } from './appServer/appServerHost'
import type { CodexThread } from './appServer/protocol'

/** Of a long conversation the newest part. */
const MAX_CHARACTERS = 200_000
const CUT_OFF = '\n[The rest of this message was left out here.]'
/** What Codex tells the model by itself, and will tell it again. */
const OF_CODEX = /^(?:<(?:environment_context|user_instructions|skills_instructions|turn_aborted)\b|# AGENTS\.md)/

/** What the user or the agent has said. */
export interface Said {
  readonly role: 'user' | 'assistant'
  readonly text: string
}

/**
 * What was said in a thread; nothing when this process doesn't know the thread. Its turns would lack what the thread has
 * taken up from another one.
 */
export async function readHistory(host: AppServerHost, threadId: string): Promise<readonly Said[] | undefined> {
  const { codexHome } = await host.ensureStarted()
  const { path } = await host
    .request<{ thread: CodexThread }>('thread/read', { threadId, includeTurns: false })
    .then(({ thread }) => thread)
    .catch((error): Partial<CodexThread> => {
      if (error instanceof AppServerError) return {}
      throw error
    })
  if (!path || !fs.existsSync(path)) return undefined
  const said: Said[] = []
  let length = 0
  for (const { file, endOrdinal } of findSegments(codexHome, path)) {
    for await (const line of readline.createInterface({ input: fs.createReadStream(file) })) {
      const record = line.includes('"response_item"') ? parseJsonRecord(line) : undefined
      if (typeof record?.ordinal === 'number' && record.ordinal >= endOrdinal) break
      const message = readMessage(record)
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
  const answered = (said?.findLastIndex(({ role }) => role === 'assistant') ?? -1) + 1
  return said?.slice(0, Math.max(answered, said.length - saidAgain))
}

function readMessage({ type, payload }: JsonRecord = {}): Said | undefined {
  if (type !== 'response_item' || !isRecord(payload) || payload.type !== 'message') return undefined
  const { role, content } = payload
  if ((role !== 'user' && role !== 'assistant') || !Array.isArray(content)) return undefined
  const texts = content.flatMap((part) => (isRecord(part) && typeof part.text === 'string' ? part.text : []))
  const text = texts.filter((one) => !OF_CODEX.test(one)).join('\n')
  return text ? { role, text } : undefined
}

/** As another thread takes it up. Of the oldest message that still has some room, the beginning. */
export function toHistoryItems(said: readonly Said[]) {
  let room = MAX_CHARACTERS
  const kept = said.toReversed().flatMap(({ role, text }) => {
    const part = text.length > room ? `${text.slice(0, room)}${CUT_OFF}` : text
    const hasRoom = room > 0
    room -= text.length
    return hasRoom ? { role, text: part } : []
  })
  return kept.reverse().map(({ role, text }) => ({
    type: 'message',
    role,
    content: [{ type: role === 'user' ? 'input_text' : 'output_text', text }],
  }))
}
