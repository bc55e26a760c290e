import { isRecord } from '@marnu/maker-shared/records'
import { AppServerError } from './appServer/client'
import type { AppServerHost } from './appServer/host'
import type { CodexItem } from './appServer/protocol'

const PAGE_SIZE = 50
/** Of a long conversation the newest part. */
const MAX_CHARACTERS = 200_000

interface Page {
  readonly data: readonly { readonly items: readonly CodexItem[] }[]
  readonly nextCursor?: string | null
}

/** What was said in a thread, as another one can take it up; nothing when this process doesn't know the thread. */
export async function readHistory(host: AppServerHost, threadId: string) {
  const said: ReturnType<typeof toMessages> = []
  let cursor: string | null | undefined
  let length = 0
  do {
    const params: object = { threadId, cursor, limit: PAGE_SIZE, sortDirection: 'desc', itemsView: 'full' }
    const page: Page | undefined = await host.request<Page>('thread/turns/list', params).catch((error) => {
      if (error instanceof AppServerError) return undefined
      throw error
    })
    if (!page) return undefined
    for (const { items } of page.data) {
      const messages = items.flatMap(toMessages)
      length += messages.reduce((sum, { content: [{ text }] }) => sum + text.length, 0)
      if (length > MAX_CHARACTERS) return said
      said.unshift(...messages)
    }
    cursor = page.nextCursor
  } while (cursor)
  return said
}

function toMessages({ type, text, content }: CodexItem) {
  const parts = Array.isArray(content) ? content : []
  const said =
    type === 'userMessage'
      ? parts.flatMap((part) => (isRecord(part) && typeof part.text === 'string' ? part.text : [])).join('\n')
      : type === 'agentMessage' && text
  if (!said) return []
  const isUser = type === 'userMessage'
  const part = { type: isUser ? 'input_text' : 'output_text', text: said }
  return [{ type: 'message', role: isUser ? 'user' : 'assistant', content: [part] as const }]
}
