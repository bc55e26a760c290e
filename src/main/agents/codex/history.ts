import fs from 'node:fs'
import readline from 'node:readline'
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { AppServerError } from './appServer/client'
import type { AppServerHost } from './appServer/host'
import type { CodexThread } from './appServer/protocol'

/** Of a long conversation the newest part. */
const MAX_CHARACTERS = 200_000
/** What Codex tells the model by itself, and will tell it again. */
const OF_CODEX = /^(?:<(?:environment_context|user_instructions|skills_instructions|turn_aborted)\b|# AGENTS\.md)/

interface Message {
  readonly type: 'message'
  readonly role: 'user' | 'assistant'
  readonly content: readonly [{ readonly type: 'input_text' | 'output_text'; readonly text: string }]
}

/** What was said in a thread, as another one can take it up; nothing when this process doesn't know the thread. */
export async function readHistory(host: AppServerHost, threadId: string): Promise<readonly Message[] | undefined> {
  const { path } = await host
    .request<{ thread: CodexThread }>('thread/read', { threadId, includeTurns: false })
    .then(({ thread }) => thread)
    .catch((error): Partial<CodexThread> => {
      if (error instanceof AppServerError) return {}
      throw error
    })
  if (!path || !fs.existsSync(path)) return undefined
  const said: Message[] = []
  let length = 0
  for await (const line of readline.createInterface({ input: fs.createReadStream(path) })) {
    const message = line.includes('"response_item"') ? readMessage(parseJsonRecord(line)) : undefined
    if (!message) continue
    said.push(message)
    length += lengthOf(message)
    while (length > MAX_CHARACTERS && said.length > 1) length -= lengthOf(said.shift())
  }
  return said
}

const lengthOf = (message: Message | undefined) => message?.content[0].text.length ?? 0

function readMessage({ type, payload }: JsonRecord = {}): Message | undefined {
  if (type !== 'response_item' || !isRecord(payload) || payload.type !== 'message') return undefined
  const { role, content } = payload
  if ((role !== 'user' && role !== 'assistant') || !Array.isArray(content)) return undefined
  const texts = content.flatMap((part) => (isRecord(part) && typeof part.text === 'string' ? part.text : []))
  const text = texts.filter((one) => !OF_CODEX.test(one)).join('\n')
  return text
    ? { type: 'message', role, content: [{ type: role === 'user' ? 'input_text' : 'output_text', text }] }
    : undefined
}
