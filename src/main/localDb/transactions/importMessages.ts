import type { Database } from 'better-sqlite3'
import { atomically } from './atomically'
import { forgetListProjection } from './listProjection'
import {
  type MessageFingerprint,
  messageFingerprint,
  normalizeStoredMessageText,
  readExistingMessageFingerprints,
} from './messageFingerprints'
import { asRecord, expectArray, expectId, expectString, expectTimestamp, nullableString } from './transactionArguments'

/** The app stores a message when it is complete, the agent when it began: a long answer lies minutes between. */
const SAME_MESSAGE_WITHIN_MS = 10 * 60_000

interface MessageImport {
  readonly sessionId: string
  readonly clientIdPrefix: string
  readonly isAllForeign?: boolean
  readonly messages: readonly {
    readonly id: string
    readonly clientId: string
    readonly role: string
    readonly content: string
    readonly createdAt: number
    readonly toolUseId?: string | null
    readonly agentMeta?: string | null
    readonly agentKind?: string | null
  }[]
}

/**
 * Stores messages of an agent's own transcript that the session lacks. Their client ids begin with `clientIdPrefix` and
 * stay the same from one import to the next, so that a repeated import adds only what is new. `isAllForeign`: the app has
 * stored none of them itself, even where it has the same words.
 */
export function importMessages(
  connection: Database,
  args: MessageImport,
): { readonly insertedClientIds: readonly string[] } {
  const given = asRecord(args, 'message.import args')
  const sessionId = expectId(given.sessionId, 'sessionId')
  const prefix = expectId(given.clientIdPrefix, 'clientIdPrefix')
  const messages = expectArray(given.messages, 'messages').map((item, index) => readMessage(item, `messages.${index}`))
  return atomically(connection, () => {
    const isStored = connection.prepare('SELECT 1 FROM messages WHERE session_id = ? AND client_id = ?')
    const missing = messages.filter(({ clientId }) => !isStored.get(sessionId, clientId))
    const isKnown =
      missing.length && given.isAllForeign !== true && hasOwnMessages(connection, sessionId, prefix)
        ? knownTo(connection, sessionId, prefix)
        : undefined
    const insert = connection.prepare(
      `INSERT INTO messages (id, session_id, client_id, role, content, tool_use_id, agent_meta, agent_kind, created_at)
       VALUES (@id, @sessionId, @clientId, @role, @content, @toolUseId, @agentMeta, @agentKind, @createdAt)
       ON CONFLICT (session_id, client_id) DO NOTHING`,
    )
    const insertedClientIds: string[] = []
    for (const message of missing) {
      if (isKnown?.(message)) continue
      if (insert.run({ ...message, sessionId }).changes) insertedClientIds.push(message.clientId)
    }
    if (insertedClientIds.length) forgetListProjection(connection, sessionId)
    return { insertedClientIds }
  })
}

type ImportedMessage = ReturnType<typeof readMessage>

/** Whether the app has stored messages itself. Most sessions that are filled by an import have none. */
function hasOwnMessages(connection: Database, sessionId: string, prefix: string): boolean {
  const found = connection.prepare(
    `SELECT EXISTS (SELECT 1 FROM messages WHERE session_id = @sessionId AND client_id < @prefix)
       OR EXISTS (SELECT 1 FROM messages WHERE session_id = @sessionId AND client_id > @prefix || char(0x10ffff))`,
  )
  return found.pluck().get({ sessionId, prefix }) === 1
}

/** Tells whether the app stored a message itself: texts are known again by their words, tool calls by their ids. */
function knownTo(connection: Database, sessionId: string, prefix: string): (message: ImportedMessage) => boolean {
  const texts = new Fingerprints(readExistingMessageFingerprints(connection, sessionId, prefix))
  const own = 'SELECT 1 FROM messages WHERE session_id = ? AND role = ? AND substr(client_id, 1, length(?)) <> ?'
  const findCall = connection.prepare(`${own} AND tool_use_id = ?`)
  const findThought = connection.prepare(`${own} AND content = ?`)
  return ({ role, content, toolUseId, createdAt }) => {
    if (role === 'user' || role === 'assistant') {
      return texts.take(messageFingerprint(role, normalizeStoredMessageText(content), createdAt))
    }
    if (toolUseId) return findCall.get(sessionId, role, prefix, prefix, toolUseId) !== undefined
    return role === 'thinking' && findThought.get(sessionId, role, prefix, prefix, content) !== undefined
  }
}

function readMessage(value: unknown, path: string) {
  const message = asRecord(value, path)
  return {
    id: expectId(message.id, `${path}.id`),
    clientId: expectId(message.clientId, `${path}.clientId`),
    role: expectId(message.role, `${path}.role`),
    content: expectString(message.content, `${path}.content`),
    toolUseId: nullableString(message.toolUseId, `${path}.toolUseId`),
    agentMeta: nullableString(message.agentMeta, `${path}.agentMeta`),
    agentKind: nullableString(message.agentKind, `${path}.agentKind`),
    createdAt: expectTimestamp(message.createdAt, `${path}.createdAt`),
  }
}

/** Each stored message answers for one of the transcript: a user may well send the same word twice. */
class Fingerprints {
  readonly #times = new Map<string, number[]>()

  constructor(fingerprints: readonly MessageFingerprint[]) {
    for (const { key, createdAt } of fingerprints) {
      const times = this.#times.get(key)
      if (times) times.push(createdAt)
      else this.#times.set(key, [createdAt])
    }
  }

  take(fingerprint: MessageFingerprint | null): boolean {
    const times = (fingerprint && this.#times.get(fingerprint.key)) ?? []
    const index = times.findIndex((time) => Math.abs(time - (fingerprint?.createdAt ?? 0)) <= SAME_MESSAGE_WITHIN_MS)
    if (index < 0) return false
    times.splice(index, 1)
    return true
  }
}
