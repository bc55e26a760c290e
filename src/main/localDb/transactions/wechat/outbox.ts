/*
 * Keeps the parts of an answer as rows that go from pending to sent or failed, and lets the inbox
 * row they belong to follow. Arguments are read before the transaction begins, and inside it the
 * active epoch is compared before anything is written, so a late caller changes nothing.
 * insertOutbox and failTask do neither themselves: whoever calls them must already be inside a
 * transaction and have checked the epoch. The task id that an updated part returns is what leads
 * from one table to the other.
 */
import type { Database } from 'better-sqlite3'
import { atomically } from '../atomically'
import type { NamedTransactions } from '../namedTransaction'
import { asRecord, expectArray, expectId, expectString, expectTimestamp } from '../transactionArguments'
import { readActiveEpoch } from './bindingEpochs'
import {
  expectMachineCode,
  type OutboxChunk,
  readContext,
  readOutbox,
  type StoredContext,
  type TaskName,
} from './wechatArguments'

/** Answers on their way to the chat. */
export const WECHAT_OUTBOX_TRANSACTIONS = {
  wechatCommitNotice: commitNotice,
  wechatRefreshOutboxContexts: refreshContexts,
  wechatNoteSent: noteSent,
  wechatNoteSendFailure: noteSendFailure,
} satisfies NamedTransactions

/** They are sent in the order in which they are written. */
export function insertOutbox(
  connection: Database,
  task: TaskName,
  chunks: readonly Required<OutboxChunk>[],
  now: number,
): void {
  // Status and attempts are not named here, so the table's own defaults hold for a new part. Its
  // next_retry_at is now, which makes it due at once.
  const insert = connection.prepare(
    `INSERT INTO wechat_outbox (id, binding_epoch, task_id, client_id, kind, chunk_index, text, media_json,
       next_retry_at, created_at)
     VALUES (@id, @bindingEpoch, @taskId, @clientId, @kind, @chunkIndex, @text, @mediaJson, @now, @now)`,
  )
  // When one part can't be written, run throws out of the loop, and only the caller's transaction
  // can take back the parts before it.
  for (const chunk of chunks) insert.run({ ...task, ...chunk, now })
}

interface Notice {
  readonly bindingEpoch: string
  readonly peerId: string
  readonly now: number
  readonly outbox: readonly OutboxChunk[]
}

/** Something beside the answers. What the person has written last is what it can be sent by; false when that is nothing. */
function commitNotice(connection: Database, args: Notice): boolean {
  const given = asRecord(args, 'wechatCommitNotice args')
  const bindingEpoch = expectId(given.bindingEpoch, 'bindingEpoch')
  const peerId = expectString(given.peerId, 'peerId', 512)
  const now = expectTimestamp(given.now, 'now')
  const outbox = readOutbox(given.outbox)
  return atomically(connection, () => {
    // The highest rowid is the message stored last. Finished ones count too: with a completed
    // message first and a failed_terminal one after it, the notice hangs on the completed one.
    const taskId = connection
      .prepare<[string, string], string>(
        `SELECT id FROM wechat_inbox WHERE binding_epoch = ? AND peer_id = ? AND status <> 'failed_terminal'
         ORDER BY rowid DESC LIMIT 1`,
      )
      .pluck()
      .get(bindingEpoch, peerId)
    if (taskId === undefined || readActiveEpoch(connection) !== bindingEpoch) return false
    // The message keeps its status. If it is completed or still running, noteSent leaves it so
    // later, since that step completes only what is delivery_pending.
    insertOutbox(connection, { bindingEpoch, taskId }, outbox, now)
    return true
  })
}

interface NewContexts {
  readonly bindingEpoch: string
  readonly peerId: string
  readonly now: number
  readonly contexts: readonly { readonly taskId: string; readonly context: StoredContext }[]
}

/** The person has written again: what waits is sent with what came along, and at once. */
function refreshContexts(connection: Database, args: NewContexts): void {
  const given = asRecord(args, 'wechatRefreshOutboxContexts args')
  const bindingEpoch = expectId(given.bindingEpoch, 'bindingEpoch')
  const peerId = expectString(given.peerId, 'peerId', 512)
  const now = expectTimestamp(given.now, 'now')
  // Everything is read before the first write, so a bad entry at index 2 throws with a path under
  // contexts.2 and no context is renewed.
  const contexts = expectArray(given.contexts, 'contexts').map((value, index) => {
    const path = `contexts.${index}`
    const item = asRecord(value, path)
    // The context is spread flat beside taskId because its three fields are bound as named
    // parameters below.
    return { taskId: expectId(item.taskId, `${path}.taskId`), ...readContext(item.context, `${path}.context`) }
  })
  atomically(connection, () => {
    // Nothing is returned here, so the caller can't tell a late call from one that had nothing to
    // renew.
    if (readActiveEpoch(connection) !== bindingEpoch) return
    // The peer is part of the condition, so a context that came with one person's message can't
    // land on a task of another.
    const renew = connection.prepare(
      `UPDATE wechat_inbox SET context_nonce = @nonce, context_ciphertext = @ciphertext, context_tag = @tag
       WHERE id = @taskId AND binding_epoch = @bindingEpoch AND peer_id = @peerId`,
    )
    // The time is only ever moved forward to now: with now at 200, a part due at 500 becomes due
    // at 200, and one due at 150 stays as it is.
    const hurry = connection.prepare(
      `UPDATE wechat_outbox SET next_retry_at = @now
       WHERE task_id = @taskId AND binding_epoch = @bindingEpoch AND status = 'pending' AND next_retry_at > @now`,
    )
    for (const { taskId, ...context } of contexts) {
      const { changes } = renew.run({ taskId, bindingEpoch, peerId, ...context })
      // This statement doesn't look at the peer. That the first update found its row is what shows
      // that the task belongs to this person.
      if (changes) hurry.run({ taskId, bindingEpoch, now })
    }
  })
}

interface SentChunk {
  readonly bindingEpoch: string
  readonly outboxId: string
}

/** With its last part an answer is delivered. */
function noteSent(connection: Database, args: SentChunk): boolean {
  const given = asRecord(args, 'wechatNoteSent args')
  const chunk = readChunkName(given)
  return atomically(connection, () => {
    if (readActiveEpoch(connection) !== chunk.bindingEpoch) return false
    // A part is counted as sent once: on a second report it is no longer pending, no row comes
    // back, and the answer is false.
    const taskId = connection
      .prepare<[typeof chunk], string>(
        `UPDATE wechat_outbox SET status = 'sent', attempts = attempts + 1
         WHERE id = @outboxId AND binding_epoch = @bindingEpoch AND status = 'pending' RETURNING task_id`,
      )
      .pluck()
      .get(chunk)
    if (taskId === undefined) return false
    // This has to come after the part was marked, or the part would still count as pending and the
    // answer would never complete. Of two parts, the first leaves the message in delivery_pending
    // and the second completes it.
    connection
      .prepare(
        `UPDATE wechat_inbox SET status = 'completed' WHERE id = @taskId AND status = 'delivery_pending'
         AND NOT EXISTS (SELECT 1 FROM wechat_outbox WHERE task_id = @taskId AND status = 'pending')`,
      )
      .run({ taskId })
    return true
  })
}

interface FailedChunk extends SentChunk {
  readonly errorCode: string
  /** Null gives the rest of the answer up. */
  readonly retryAt: number | null
}

function noteSendFailure(connection: Database, args: FailedChunk): boolean {
  const given = asRecord(args, 'wechatNoteSendFailure args')
  const chunk = readChunkName(given)
  const errorCode = expectMachineCode(given.errorCode, 'errorCode')
  // Only an explicit null gives up. A field left out goes to expectTimestamp like any other value.
  const retryAt = given.retryAt === null ? null : expectTimestamp(given.retryAt, 'retryAt')
  return atomically(connection, () => {
    if (readActiveEpoch(connection) !== chunk.bindingEpoch) return false
    // The part stays pending, so that it can be tried again. With a null retryAt, coalesce keeps
    // the old time and only the attempt is counted.
    const taskId = connection
      .prepare<[object], string>(
        `UPDATE wechat_outbox SET attempts = attempts + 1, next_retry_at = coalesce(@retryAt, next_retry_at)
         WHERE id = @outboxId AND binding_epoch = @bindingEpoch AND status = 'pending' RETURNING task_id`,
      )
      .pluck()
      .get({ ...chunk, retryAt })
    if (taskId === undefined) return false
    // The reason is kept on the message even when another try follows, while its status stays the
    // same.
    connection.prepare('UPDATE wechat_inbox SET last_error_code = ? WHERE id = ?').run(errorCode, taskId)
    // Giving up on one part ends the message and all its parts that still wait. Those already sent
    // stay sent.
    if (retryAt === null) failTask(connection, { ...chunk, taskId }, errorCode)
    return true
  })
}

/** Ends a message for good, with whatever was still to be said to it. */
export function failTask(connection: Database, { bindingEpoch, taskId }: TaskName, errorCode: string): boolean {
  // A message that has already failed is passed over, so the first error code stays and a second
  // call answers false.
  const { changes } = connection
    .prepare(
      `UPDATE wechat_inbox SET status = 'failed_terminal', lease_until = NULL, last_error_code = ?
       WHERE id = ? AND binding_epoch = ? AND status <> 'failed_terminal'`,
    )
    .run(errorCode, taskId, bindingEpoch)
  if (!changes) return false
  // The task alone is enough here, since the update above has already tied it to the epoch.
  connection.prepare("UPDATE wechat_outbox SET status = 'failed' WHERE task_id = ? AND status = 'pending'").run(taskId)
  return true
}

/**
 * Takes only the two fields that both reports share. An error code or a retry time is read by the
 * step that needs it.
 */
const readChunkName = (given: Readonly<Record<string, unknown>>): SentChunk => ({
  bindingEpoch: expectId(given.bindingEpoch, 'bindingEpoch'),
  outboxId: expectId(given.outboxId, 'outboxId'),
})
