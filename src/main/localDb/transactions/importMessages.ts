import type { Database } from 'better-sqlite3'
import { asRecord, expectArray, expectId, expectString, expectTimestamp, nullableString } from './arguments'
import { atomically } from './atomically'
import { forgetListProjection } from './listProjection'
import {
  type MessageFingerprint,
  messageFingerprint,
  normalizeStoredMessageText,
  readExistingMessageFingerprints,
} from './messageFingerprints'

/** The app stores a message when it is complete, the agent when it began: a long answer lies minutes between. */
const SAME_MESSAGE_WITHIN_MS = 10 * 60_000

/**
 * Stores messages of an agent's own transcript that the session lacks. Their client ids begin with `clientIdPrefix` and
 * stay the same from one import to the next, so that a repeated import adds only what is new.
 */
export function importMessages(connection: Database, args: unknown): { readonly insertedClientIds: readonly string[] } {
  const given = asRecord(args, 'message.import args')
  const sessionId = expectId(given.sessionId, 'sessionId')
  const prefix = expectId(given.clientIdPrefix, 'clientIdPrefix')
  const messages = expectArray(given.messages, 'messages').map((item, index) => readMessage(item, `messages.${index}`))
  return atomically(connection, () => {
    const known = new Fingerprints(readExistingMessageFingerprints(connection, sessionId, prefix))
    const insert = connection.prepare(
      `INSERT INTO messages (id, session_id, client_id, role, content, tool_use_id, agent_meta, agent_kind, created_at)
       VALUES (@id, @sessionId, @clientId, @role, @content, @toolUseId, @agentMeta, @agentKind, @createdAt)
       ON CONFLICT (session_id, client_id) DO NOTHING`,
    )
    const insertedClientIds: string[] = []
    for (const message of messages) {
      const conversational = message.role === 'user' || message.role === 'assistant'
      const text = conversational ? normalizeStoredMessageText(message.content) : ''
      if (known.take(messageFingerprint(message.role, text, message.createdAt))) continue
      if (insert.run({ ...message, sessionId }).changes) insertedClientIds.push(message.clientId)
    }
    if (insertedClientIds.length) forgetListProjection(connection, sessionId)
    return { insertedClientIds }
  })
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
