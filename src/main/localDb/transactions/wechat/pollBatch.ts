/*
 * Takes one polled batch into the inbox and moves the poll cursor in the same transaction. The
 * cursor update is the gate: it finds its row only while the caller's expected cursor is still the
 * stored one, and without it no message is written. The messages then go in one after another,
 * each measured against the queue limit, so the earlier ones of a batch take the room that is
 * left. One too many is still stored, either with a ready reply or as failed. A batch that brought
 * messages also clears out old ended ones.
 */
import type { Database } from 'better-sqlite3'
import { atomically } from '../atomically'
import type { NamedTransactions } from '../namedTransaction'
import { asRecord, expectArray, expectId, expectString, expectTimestamp, refuse } from '../transactionArguments'
import { readActiveEpoch } from './bindingEpochs'
import { insertOutbox } from './outbox'
import { expectInteger, MAX_CURSOR_CHARS, readContext, type StoredContext } from './wechatArguments'

export const WECHAT_POLL_TRANSACTIONS = {
  wechatCommitPollBatch: commitPollBatch,
} satisfies NamedTransactions

const MAX_PAYLOAD_CHARS = 4 * 1024 * 1024
/** By then the service has long forgotten a message, and sends it no second time. */
const ENDED_TASK_KEPT_MS = 30 * 24 * 60 * 60_000

export interface PollBatchMessage {
  readonly id: string
  /** By which a message is known that comes again. */
  readonly platformMessageId: string
  readonly platformSeq: number
  readonly peerId: string
  readonly receivedAt: number
  readonly platformCreatedAt: number
  readonly expiresAt: number
  readonly payloadJson: string
  readonly context: StoredContext
  /** What is answered instead when too many messages wait. */
  readonly overloadReply?: { readonly outboxId: string; readonly clientId: string; readonly text: string }
}

export interface PollBatch {
  readonly bindingEpoch: string
  /**
   * Has to equal the stored cursor, or the whole batch is turned away.
   */
  readonly expectedCursor: string
  readonly nextCursor: string
  readonly now: number
  readonly messages: readonly PollBatchMessage[]
  /**
   * At least 1. Messages whose answer is already on its way don't count towards it.
   */
  readonly maxQueuedTasks: number
}

export interface PollBatchResult {
  /** False: another binding or another cursor holds by now, and nothing was written. */
  readonly committed: boolean
  /** Those that will run. All others came before, or are too many: nobody needs their files. */
  readonly acceptedTaskIds: readonly string[]
}

/** The cursor moves only together with the messages that it has brought. */
function commitPollBatch(connection: Database, args: PollBatch): PollBatchResult {
  const given = asRecord(args, 'wechatCommitPollBatch args')
  const bindingEpoch = expectId(given.bindingEpoch, 'bindingEpoch')
  const expectedCursor = expectString(given.expectedCursor, 'expectedCursor', MAX_CURSOR_CHARS)
  const nextCursor = expectString(given.nextCursor, 'nextCursor', MAX_CURSOR_CHARS)
  const now = expectTimestamp(given.now, 'now')
  // One malformed message throws here, before the transaction, so the rest of its batch isn't
  // stored and the cursor stays where it was.
  const messages = expectArray(given.messages, 'messages').map(parsePollBatchMessage)
  const maxQueuedTasks = expectInteger(given.maxQueuedTasks, 'maxQueuedTasks', 1)
  return atomically(connection, () => {
    if (readActiveEpoch(connection) !== bindingEpoch) return { committed: false, acceptedTaskIds: [] }
    // Compares and moves in one statement. If two polls both started from c0 and the first moved
    // it to c1, the second matches no row. An unchanged cursor still counts as a change, because
    // SQLite counts the rows matched, so a poll without news commits too.
    const { changes } = connection
      .prepare(
        `UPDATE wechat_sync_state SET sync_cursor = ?, last_poll_at = ?, last_error_code = NULL, updated_at = ?
         WHERE binding_epoch = ? AND sync_cursor = ?`,
      )
      .run(nextCursor, now, now, bindingEpoch, expectedCursor)
    if (!changes) return { committed: false, acceptedTaskIds: [] }
    // The filter does the writing. It runs in the order of the batch, and each call sees the rows
    // that the calls before it have stored.
    const acceptedTaskIds = messages
      .filter((message) => storeTask(connection, bindingEpoch, message, maxQueuedTasks))
      .map(({ id }) => id)
    if (messages.length) forgetEndedTasks(connection, bindingEpoch, now)
    return { committed: true, acceptedTaskIds }
  })
}

/** Whether it will run. */
function storeTask(
  connection: Database,
  bindingEpoch: string,
  { overloadReply, context, ...message }: PollBatchMessage,
  maxQueuedTasks: number,
): boolean {
  // Counted before the message itself goes in. With a limit of 1 and an empty queue, the first
  // finds 0 and will run; the second finds 1 and is too many.
  const isFull = countOpenTasks(connection, bindingEpoch) >= maxQueuedTasks
  // A message that is too many gets a row as well, so that it is recognised when it comes again.
  // With a reply it starts in delivery_pending, from where noteSent can complete it; without one
  // it has failed at once. A message that is already there keeps its row untouched.
  const { changes } = connection
    .prepare(
      `INSERT INTO wechat_inbox (id, binding_epoch, platform_message_id, platform_seq, platform_created_at, peer_id,
         session_id, conversation_epoch, payload_json, context_nonce, context_ciphertext, context_tag, status,
         last_error_code, received_at, expires_at)
       VALUES (@id, @bindingEpoch, @platformMessageId, @platformSeq, @platformCreatedAt, @peerId, '', 0,
         @payloadJson, @nonce, @ciphertext, @tag, @status, @errorCode, @receivedAt, @expiresAt)
       ON CONFLICT DO NOTHING`,
    )
    .run({
      ...message,
      ...context,
      bindingEpoch,
      status: !isFull ? 'pending' : overloadReply ? 'delivery_pending' : 'failed_terminal',
      errorCode: isFull ? 'QUEUE_FULL' : null,
    })
  // A repeated message ends here with false, whether the queue is full or not, so it gets no
  // second overload reply.
  if (!changes || !isFull) return changes === 1
  if (overloadReply) {
    const { outboxId, ...reply } = overloadReply
    // The reply is a single part, hence index 0, and it carries an empty JSON list of media.
    const chunk = { ...reply, id: outboxId, kind: 'overload', chunkIndex: 0, mediaJson: '[]' } as const
    // The time of receipt stands in for now, so the reply is due from the moment the message came.
    insertOutbox(connection, { bindingEpoch, taskId: message.id }, [chunk], message.receivedAt)
  }
  return false
}

/**
 * A message in delivery_pending is left out: it needs no agent any more, so those answered with an
 * overload reply don't keep the queue full.
 */
const countOpenTasks = (connection: Database, bindingEpoch: string): number =>
  connection
    .prepare<[string], number>(
      `SELECT count(*) FROM wechat_inbox
       WHERE binding_epoch = ? AND status IN ('pending', 'dispatching', 'accepted_running')`,
    )
    .pluck()
    .get(bindingEpoch) ?? 0

/**
 * The index goes into each path, so that an error names the message at fault, such as
 * messages.1.peerId.
 */
function parsePollBatchMessage(value: unknown, index: number): PollBatchMessage {
  const path = `messages.${index}`
  const given = asRecord(value, path)
  const receivedAt = expectTimestamp(given.receivedAt, `${path}.receivedAt`)
  const message = {
    id: expectId(given.id, `${path}.id`),
    platformMessageId: expectString(given.platformMessageId, `${path}.platformMessageId`, 512),
    platformSeq: expectInteger(given.platformSeq, `${path}.platformSeq`),
    peerId: expectString(given.peerId, `${path}.peerId`, 512),
    receivedAt,
    platformCreatedAt: expectTimestamp(given.platformCreatedAt, `${path}.platformCreatedAt`),
    expiresAt: expectTimestamp(given.expiresAt, `${path}.expiresAt`),
    payloadJson: expectString(given.payloadJson, `${path}.payloadJson`, MAX_PAYLOAD_CHARS),
    context: readContext(given.context, `${path}.context`),
  }
  // Equal times pass. Received at 10, a message may expire at 10 but not at 9.
  if (message.expiresAt < receivedAt) refuse(`${path}.expiresAt must not be earlier than receivedAt`)
  if (given.overloadReply === undefined) return message
  const reply = asRecord(given.overloadReply, `${path}.overloadReply`)
  return {
    ...message,
    overloadReply: {
      outboxId: expectId(reply.outboxId, `${path}.overloadReply.outboxId`),
      clientId: expectId(reply.clientId, `${path}.overloadReply.clientId`),
      text: expectString(reply.text, `${path}.overloadReply.text`, 16_384),
    },
  }
}

/** The newest message of a person stays: whoever writes to that person needs what came with it. */
function forgetEndedTasks(connection: Database, bindingEpoch: string, now: number): void {
  // Only ended messages are chosen; one in delivery_pending stays however old it is. The
  // comparison with the newer one is strict: of three messages from a person received at 1, 2 and
  // 2, only the first can go. The newer one may have any status.
  const old = `SELECT id FROM wechat_inbox AS old
    WHERE binding_epoch = @bindingEpoch AND received_at < @before
      AND status IN ('completed', 'interrupted', 'cancelled', 'expired', 'failed_terminal')
      AND EXISTS (
        SELECT 1 FROM wechat_inbox AS newer
        WHERE newer.binding_epoch = old.binding_epoch AND newer.peer_id = old.peer_id AND newer.received_at > old.received_at
      )`
  // Thirty days are 2,592,000,000 ms. A message received exactly that long ago still stays.
  const which = { bindingEpoch, before: now - ENDED_TASK_KEPT_MS }
  // The outbox has to go first. Its rows are found through the inbox, and once the inbox rows were
  // deleted the query would no longer name them.
  for (const [table, column] of [
    ['wechat_outbox', 'task_id'],
    ['wechat_inbox', 'id'],
  ]) {
    // Table and column names can't be bound as parameters, so they come from the fixed list above;
    // the epoch and the time are bound.
    connection.prepare(`DELETE FROM ${table} WHERE ${column} IN (${old})`).run(which)
  }
}
