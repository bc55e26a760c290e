/*
 * Ties conversations in chat apps to sessions, in the table `im_bindings`. Both transactions read
 * their arguments completely through `readConversation` before they take the write lock, and both
 * remove a conversation with the same statement. `replaceBinding` then inserts the new row within
 * the same transaction, so no other connection sees the conversation unbound in between.
 */
import type { Database } from 'better-sqlite3'
import { atomically } from './atomically'
import type { NamedTransactions } from './namedTransaction'
import { type Args, asRecord, expectArray, expectString, expectTimestamp, nullableString } from './transactionArguments'

export const IM_BINDING_TRANSACTIONS = {
  'im.deleteBindings': deleteBindings,
  'im.replaceBinding': replaceBinding,
} satisfies NamedTransactions

/** One conversation in a chat app. */
interface Conversation {
  readonly channel: string
  readonly botContextId: string
  readonly userId: string
  /** The thread in it; empty for the chat itself. */
  readonly scopeKey: string
}

interface Binding extends Conversation {
  readonly targetSessionId: string
  readonly attachedAt: number
  readonly attachedViaCardMessageId: string | null
}

/**
 * All four parts must match, so removing the chat itself leaves the bindings of its threads. The
 * named parameters are filled from the fields of a `Conversation`.
 */
const DELETE_CONVERSATION = `DELETE FROM im_bindings
  WHERE channel = @channel AND bot_context_id = @botContextId AND user_id = @userId AND scope_key = @scopeKey`

function deleteBindings(connection: Database, args: { readonly identities: readonly Conversation[] }): void {
  const { identities } = asRecord(args, 'im.deleteBindings args')
  // One malformed identity refuses the whole list before anything is deleted.
  const conversations = expectArray(identities, 'identities').map((identity, index) => {
    const path = `identities.${index}`
    return readConversation(asRecord(identity, path), `${path}.`)
  })
  atomically(connection, () => {
    const remove = connection.prepare(DELETE_CONVERSATION)
    for (const conversation of conversations) remove.run(conversation)
  })
}

/** Afterwards the conversation has this session alone, and the session this conversation. */
function replaceBinding(connection: Database, args: Binding): void {
  const given = asRecord(args, 'im.replaceBinding args')
  const conversation = readConversation(given, '')
  const binding = {
    ...conversation,
    targetSessionId: expectString(given.targetSessionId, 'targetSessionId'),
    attachedAt: expectTimestamp(given.attachedAt, 'attachedAt'),
    attachedViaCardMessageId: nullableString(given.attachedViaCardMessageId, 'attachedViaCardMessageId'),
  }
  atomically(connection, () => {
    // Both deletes must come before the insert. If session S has chat A, and chat B has session T,
    // binding B to S removes A–S here and B–T next; A and T are then left without a binding.
    connection.prepare('DELETE FROM im_bindings WHERE target_session_id = ?').run(binding.targetSessionId)
    connection.prepare(DELETE_CONVERSATION).run(conversation)
    connection
      .prepare(
        `INSERT INTO im_bindings (channel, bot_context_id, user_id, scope_key, target_session_id, attached_at,
           attached_via_card_message_id)
         VALUES (@channel, @botContextId, @userId, @scopeKey, @targetSessionId, @attachedAt, @attachedViaCardMessageId)`,
      )
      .run(binding)
  })
}

/**
 * `path` only goes before the field name in errors: `identities.0.channel` in a list, plain
 * `channel` for a single binding. `scopeKey` has to be given even when empty, because a NULL would
 * equal no row in the delete.
 */
const readConversation = (given: Args, path: string): Conversation => ({
  channel: expectString(given.channel, `${path}channel`),
  botContextId: expectString(given.botContextId, `${path}botContextId`),
  userId: expectString(given.userId, `${path}userId`),
  scopeKey: expectString(given.scopeKey, `${path}scopeKey`),
})
