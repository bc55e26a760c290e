import type { Database } from 'better-sqlite3'
import { atomically } from '../atomically'
import type { NamedTransactions } from '../namedTransaction'
import { type Args, asRecord, expectArray, expectId, expectTimestamp } from '../transactionArguments'
import { readActiveEpoch } from './bindingEpochs'
import { failTask, insertOutbox } from './outbox'
import {
  expectMachineCode,
  type OutboxChunk,
  readOutbox,
  readTaskName,
  type StoredContext,
  type TaskName,
} from './wechatArguments'

/**
 * Messages of the user on their way to an agent and back. Each step starts from the one before it and only in the epoch
 * that holds: whoever comes late is told so and changes nothing.
 */
export const WECHAT_INBOX_TRANSACTIONS = {
  wechatLeaseNextTask: leaseNextTask,
  wechatMarkAccepted: markAccepted,
  wechatReleaseDispatch: releaseDispatch,
  wechatCommitTerminal: commitTerminal,
  wechatCommitPreDispatchFailure: commitPreDispatchFailure,
  wechatCommitExpired: commitExpired,
  wechatFailTask: failUnreadableTask,
  wechatResumeTasks: resumeTasks,
  wechatEndUnawaited: endUnawaited,
} satisfies NamedTransactions

type Status = 'pending' | 'dispatching' | 'accepted_running' | 'delivery_pending'

interface Change {
  readonly from: readonly Status[]
  readonly to: Status
  readonly errorCode?: string
}

function changeStatus(connection: Database, task: TaskName, { from, to, errorCode }: Change): boolean {
  const { changes } = connection
    .prepare(
      `UPDATE wechat_inbox SET status = @to, lease_until = NULL, last_error_code = coalesce(@errorCode, last_error_code)
       WHERE id = @taskId AND binding_epoch = @bindingEpoch AND status IN (SELECT value FROM json_each(@from))`,
    )
    .run({ ...task, to, errorCode: errorCode ?? null, from: JSON.stringify(from) })
  return changes === 1
}

/** Answers false without a step where another epoch holds. */
const whileActive = (connection: Database, { bindingEpoch }: TaskName, step: () => boolean): boolean =>
  atomically(connection, () => readActiveEpoch(connection) === bindingEpoch && step())

function markAccepted(connection: Database, args: TaskName): boolean {
  const task = readTaskName(asRecord(args, 'wechatMarkAccepted args'))
  return whileActive(connection, task, () =>
    changeStatus(connection, task, { from: ['dispatching'], to: 'accepted_running' }),
  )
}

function releaseDispatch(connection: Database, args: TaskName): boolean {
  const task = readTaskName(asRecord(args, 'wechatReleaseDispatch args'))
  return whileActive(connection, task, () => changeStatus(connection, task, { from: ['dispatching'], to: 'pending' }))
}

interface Lease {
  readonly bindingEpoch: string
  readonly now: number
  readonly leaseUntil: number
  /** Those that pass what came before them. */
  readonly ordersOnly?: boolean
}

export interface LeasedTask {
  readonly id: string
  readonly bindingEpoch: string
  readonly peerId: string
  readonly payloadJson: string
  readonly context: StoredContext
  /** This one included. */
  readonly attempts: number
  readonly receivedAt: number
  readonly expiresAt: number
}

/** The oldest that waits, or that somebody has leased and then forgotten. */
function leaseNextTask(connection: Database, args: Lease): LeasedTask | null {
  const given = asRecord(args, 'wechatLeaseNextTask args')
  const lease = {
    bindingEpoch: expectId(given.bindingEpoch, 'bindingEpoch'),
    now: expectTimestamp(given.now, 'now'),
    leaseUntil: expectTimestamp(given.leaseUntil, 'leaseUntil'),
    ordersOnly: Number(given.ordersOnly === true),
  }
  return atomically(connection, () => {
    if (readActiveEpoch(connection) !== lease.bindingEpoch) return null
    // Whether one that was tried before has reached its session can't be told here: it doesn't expire any more.
    const row = connection
      .prepare<[typeof lease], Omit<LeasedTask, 'context'> & StoredContext>(
        `UPDATE wechat_inbox SET status = 'dispatching', lease_until = @leaseUntil, attempts = attempts + 1
         WHERE rowid = (
           SELECT min(rowid) FROM wechat_inbox WHERE binding_epoch = @bindingEpoch
             AND (@ordersOnly = 0 OR json_extract(payload_json, '$.isOrder'))
             AND (status = 'pending' AND (expires_at > @now OR attempts > 0)
               OR status = 'dispatching' AND lease_until <= @now)
         )
         RETURNING id, binding_epoch AS bindingEpoch, peer_id AS peerId, payload_json AS payloadJson,
           context_nonce AS nonce, context_ciphertext AS ciphertext, context_tag AS tag, attempts,
           received_at AS receivedAt, expires_at AS expiresAt`,
      )
      .get(lease)
    if (!row) return null
    const { nonce, ciphertext, tag, ...task } = row
    return { ...task, context: { nonce, ciphertext, tag } }
  })
}

interface Answer extends TaskName {
  readonly now: number
  readonly outbox: readonly OutboxChunk[]
}

/** The answer is stored whole, and is on its way from then on. It can come before the session is known to have the message. */
function commitTerminal(connection: Database, args: Answer): boolean {
  return commitAnswer(connection, asRecord(args, 'wechatCommitTerminal args'), {
    from: ['pending', 'dispatching', 'accepted_running'],
    to: 'delivery_pending',
  })
}

/** The message has never reached an agent, and its sender hears why. */
function commitPreDispatchFailure(connection: Database, args: Answer & { readonly errorCode: string }): boolean {
  const given = asRecord(args, 'wechatCommitPreDispatchFailure args')
  const errorCode = expectMachineCode(given.errorCode, 'errorCode')
  return commitAnswer(connection, given, { from: ['dispatching'], to: 'delivery_pending', errorCode })
}

function commitAnswer(connection: Database, given: Args, change: Change): boolean {
  const task = readTaskName(given)
  const now = expectTimestamp(given.now, 'now')
  const outbox = readOutbox(given.outbox)
  return whileActive(connection, task, () => {
    if (!changeStatus(connection, task, change)) return false
    insertOutbox(connection, task, outbox, now)
    return true
  })
}

interface ExpiredTasks {
  readonly bindingEpoch: string
  readonly taskIds: readonly string[]
  readonly now: number
  readonly outbox: readonly OutboxChunk[]
}

/** Messages that came too late to be run, all answered with one text. */
function commitExpired(connection: Database, args: ExpiredTasks): boolean {
  const given = asRecord(args, 'wechatCommitExpired args')
  const bindingEpoch = expectId(given.bindingEpoch, 'bindingEpoch')
  const taskIds = expectArray(given.taskIds, 'taskIds').map((id, index) => expectId(id, `taskIds.${index}`))
  const now = expectTimestamp(given.now, 'now')
  const outbox = readOutbox(given.outbox)
  const answered = { bindingEpoch, taskId: expectId(taskIds.at(-1), 'taskIds') }
  return whileActive(connection, answered, () => {
    const expire = connection.prepare(
      `UPDATE wechat_inbox SET status = @status, last_error_code = 'EXPIRED'
       WHERE id = @id AND binding_epoch = @bindingEpoch AND status = 'pending' AND attempts = 0 AND expires_at <= @now`,
    )
    const { changes } = expire.run({ id: answered.taskId, status: 'delivery_pending', bindingEpoch, now })
    if (!changes) return false
    for (const id of taskIds) expire.run({ id, status: 'expired', bindingEpoch, now })
    insertOutbox(connection, answered, outbox, now)
    return true
  })
}

function failUnreadableTask(connection: Database, args: TaskName & { readonly errorCode: string }): boolean {
  const given = asRecord(args, 'wechatFailTask args')
  const task = readTaskName(given)
  const errorCode = expectMachineCode(given.errorCode, 'errorCode')
  return whileActive(connection, task, () => failTask(connection, task, errorCode))
}

/** Nobody works on these messages any more, since the app or the connection had ended: they are taken again. */
function resumeTasks(connection: Database, args: { readonly bindingEpoch: string }): void {
  const bindingEpoch = expectId(asRecord(args, 'wechatResumeTasks args').bindingEpoch, 'bindingEpoch')
  connection
    .prepare(
      `UPDATE wechat_inbox SET status = 'pending', lease_until = NULL WHERE binding_epoch = ? AND status = 'dispatching'`,
    )
    .run(bindingEpoch)
}

/** Once a session has a message, the open answers tell what is still to come. Orders and answers in words get none. */
function endUnawaited(connection: Database, args: { readonly bindingEpoch: string }): void {
  const bindingEpoch = expectId(asRecord(args, 'wechatEndUnawaited args').bindingEpoch, 'bindingEpoch')
  connection
    .prepare(
      `UPDATE wechat_inbox SET status = 'completed' WHERE binding_epoch = ? AND status = 'accepted_running'
       AND NOT EXISTS (SELECT 1 FROM im_replies WHERE client_id = wechat_inbox.id AND done_at IS NULL)`,
    )
    .run(bindingEpoch)
}
