import { createHash, randomUUID } from 'node:crypto'
import { isText } from '../shared/json'

/** The service keeps one conversation on one machine by it, which keeps its prompt cache warm. */
const CONVERSATION_SESSION_HEADER = 'x-opencode-session'
const PROVIDER = 'opencode-go'

export interface SessionHeaderContext {
  readonly providerId?: string
  readonly presetId?: string
  readonly upstreamBase: string
  /** As the agent sent them. */
  readonly clientHeaders: Readonly<Record<string, unknown>>
  readonly sessionId?: string
}

export function withOpenCodeGoSessionHeader(
  headers: Readonly<Record<string, string>>,
  { providerId, presetId, upstreamBase, clientHeaders, sessionId }: SessionHeaderContext,
): Record<string, string> {
  if (providerId !== PROVIDER && presetId !== PROVIDER && !isOpenCodeGo(upstreamBase)) return { ...headers }
  const sent = [headers, clientHeaders]
    .flatMap((record) => Object.entries(record))
    .find(([name, value]) => name.toLowerCase() === CONVERSATION_SESSION_HEADER && isText(value))
  if (sent) return { ...headers, [sent[0]]: String(sent[1]) }
  const id = sessionId?.trim()
  return { ...headers, [CONVERSATION_SESSION_HEADER]: id ? stableId(id) : randomUUID() }
}

/** The service learns which requests belong together, not the id that we use elsewhere. */
const stableId = (id: string) => createHash('sha256').update(`${PROVIDER}\0${id}`).digest('hex').slice(0, 32)

function isOpenCodeGo(base: string): boolean {
  const address = URL.canParse(base) ? new URL(base) : undefined
  return address?.origin === 'https://opencode.ai' && /^\/zen\/go(\/|$)/.test(address.pathname)
}

const SESSION_HEADERS = ['session-id', 'thread-id', 'x-claude-code-session-id', 'x-marnu-pi-session-id']

export const sessionIdOf = (headers: Readonly<Record<string, unknown>>): string | undefined =>
  SESSION_HEADERS.map((name) => headers[name]).find(isText)
