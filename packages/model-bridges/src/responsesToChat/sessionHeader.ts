import { createHash, randomUUID } from 'node:crypto'
import { isText } from '../shared/json'

const SESSION_HEADERS = ['session-id', 'thread-id', 'x-claude-code-session-id', 'x-marnu-pi-session-id']

/** Names the conversation in the service's own header, as the agent has done it or by the agent's session. */
export function withSessionHeader(
  headers: Readonly<Record<string, string>>,
  name: string,
  clientHeaders: Readonly<Record<string, unknown>>,
): Record<string, string> {
  const own = headers[name] ?? clientHeaders[name]
  const session = SESSION_HEADERS.map((header) => clientHeaders[header]).find(isText)
  return { ...headers, [name]: isText(own) ? own : session ? stableId(name, session) : randomUUID() }
}

/** The service learns which requests belong together, not the id that we use elsewhere. */
const stableId = (name: string, id: string) => createHash('sha256').update(`${name}\0${id}`).digest('hex').slice(0, 32)
