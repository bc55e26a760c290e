import { groupBy } from '@marnu/maker-shared/groupBy'
import { type DbClient, repeatAfterLoss, type TransactionArgs, type TransactionResult } from '../../../localDb'
import {
  decryptWechatContextToken,
  encryptWechatContextToken,
  readDataKey,
  type StoredContext,
  WechatContextCryptoError,
} from './contextToken'
import { findRetryTime, type SendFailure } from './retries'

/** As long as other chat services keep what they could not deliver. Older orders may be about something long over. */
const DEFAULT_TASK_TTL_MS = 24 * 60 * 60_000
/** For handing a message over to its session, whose agent may still have to start. */
const DEFAULT_LEASE_MS = 2 * 60_000
const MAX_DUE = 100

type Batch = TransactionArgs<'wechatCommitPollBatch'>
type Leased = NonNullable<TransactionResult<'wechatLeaseNextTask'>>
export type OutboxChunk = TransactionArgs<'wechatCommitTerminal'>['outbox'][number]

export interface NewTask extends Omit<Batch['messages'][number], 'expiresAt' | 'context'> {
  readonly contextToken: string
}

export interface WechatPollBatch extends Omit<Batch, 'messages'> {
  readonly messages: readonly NewTask[]
}

export interface WechatTask extends Omit<Leased, 'context'> {
  readonly contextToken: string
}

export interface ExpiredTask {
  readonly id: string
  readonly peerId: string
  readonly payloadJson: string
  readonly platformCreatedAt: number
}

export interface DueChunk extends Required<OutboxChunk> {
  readonly bindingEpoch: string
  readonly taskId: string
  readonly peerId: string
  readonly attempts: number
  readonly createdAt: number
  readonly contextToken: string
}

interface OfTask {
  readonly bindingEpoch: string
  readonly taskId: string
}

/** The account whose messages count at the moment, and where its next poll goes on. */
export const readActiveBinding = (
  db: DbClient,
): Promise<{ readonly bindingEpoch: string; readonly syncCursor: string } | undefined> =>
  db.queryOne(
    'SELECT binding_epoch AS bindingEpoch, sync_cursor AS syncCursor FROM wechat_sync_state WHERE is_active = 1',
  )

/**
 * Messages from WeChat until their session has them, and answers until they are delivered. Whatever ends in between, the
 * next start goes on from here:
 *
 * 1. `commitPollBatch` stores what a poll has brought, together with the place where the next one begins.
 * 2. `leaseNextTask` gives the next message. Its id is the client id that it has in its session, which counts an id once:
 *    one that is leased again runs no second time.
 * 3. `markAccepted` follows when the session has it. From then on the open answers of the chats lead.
 * 4. `commitTerminal` stores the answer, and `listDueOutbox` gives its parts until each is noted as sent.
 */
export class WechatTaskStore {
  readonly #db: DbClient
  #dataKey: Buffer | null

  /** Make another one for another binding or key: what a key can't read is given up. */
  constructor(db: DbClient, dataKey: string) {
    this.#db = db
    this.#dataKey = readDataKey(dataKey)
  }

  commitPollBatch({ messages, ...batch }: WechatPollBatch): Promise<TransactionResult<'wechatCommitPollBatch'>> {
    const { bindingEpoch, expectedCursor, nextCursor } = batch
    const stored = messages.map(({ contextToken, ...message }) => ({
      ...message,
      // By when it was written: what has waited at the service is as old as what has waited here.
      expiresAt: Math.max(message.receivedAt, message.platformCreatedAt + DEFAULT_TASK_TTL_MS),
      context: this.#encrypt(contextToken, bindingEpoch, message.id),
    }))
    return onceDespiteLoss(
      () => this.#db.tx('wechatCommitPollBatch', { ...batch, messages: stored }),
      async () => {
        const rows = await this.#db.query<{ readonly id: string; readonly isRefused: number }>(
          `SELECT id, coalesce(last_error_code, '') = 'QUEUE_FULL' AS isRefused FROM wechat_inbox
           WHERE id IN (SELECT value FROM json_each(?)) ORDER BY rowid`,
          [JSON.stringify(stored.map(({ id }) => id))],
        )
        const binding = await readActiveBinding(this.#db)
        const hasMoved = nextCursor !== expectedCursor && binding?.syncCursor === nextCursor
        const acceptedTaskIds = rows.filter(({ isRefused }) => !isRefused).map(({ id }) => id)
        return rows.length || (hasMoved && binding.bindingEpoch === bindingEpoch)
          ? { committed: true, acceptedTaskIds }
          : undefined
      },
    )
  }

  async leaseNextTask(lease: {
    readonly bindingEpoch: string
    readonly now: number
    readonly leaseMs?: number
    readonly ordersOnly?: boolean
  }): Promise<WechatTask | undefined> {
    const { bindingEpoch, now, leaseMs = DEFAULT_LEASE_MS, ordersOnly = false } = lease
    for (;;) {
      const leased = await onceDespiteLoss(
        () => this.#db.tx('wechatLeaseNextTask', { bindingEpoch, now, leaseUntil: now + leaseMs, ordersOnly }),
        // Nobody knows of the one that was leased, so it waits again.
        () => this.resumeTasks(bindingEpoch).then(() => undefined),
      )
      if (!leased) return undefined
      const { context, ...task } = leased
      const contextToken = await this.#decryptOrGiveUp(context, { bindingEpoch, taskId: task.id })
      if (contextToken !== undefined) return { ...task, contextToken }
    }
  }

  /** Call it with each start of a connection, before the first lease. */
  resumeTasks(bindingEpoch: string): Promise<void> {
    return repeatAfterLoss(() => this.#db.tx('wechatResumeTasks', { bindingEpoch }))
  }

  /** Messages that a session has and that get no answer are over. */
  endUnawaited(bindingEpoch: string): Promise<void> {
    return repeatAfterLoss(() => this.#db.tx('wechatEndUnawaited', { bindingEpoch }))
  }

  markAccepted(bindingEpoch: string, taskId: string): Promise<boolean> {
    const accept = () => this.#db.tx('wechatMarkAccepted', { bindingEpoch, taskId })
    return onceDespiteLoss(accept, () => this.#stands(taskId, 'accepted_running'))
  }

  releaseDispatch(bindingEpoch: string, taskId: string): Promise<boolean> {
    const release = () => this.#db.tx('wechatReleaseDispatch', { bindingEpoch, taskId })
    return onceDespiteLoss(release, () => this.#stands(taskId, 'pending'))
  }

  async commitTerminal(answer: TransactionArgs<'wechatCommitTerminal'>): Promise<{ readonly committed: boolean }> {
    const commit = () => this.#db.tx('wechatCommitTerminal', answer)
    return { committed: await onceDespiteLoss(commit, () => this.#isStored(answer.outbox)) }
  }

  async wasAnswered(taskId: string): Promise<boolean> {
    return Boolean(await this.#exists("SELECT 1 FROM wechat_outbox WHERE task_id = ? AND kind <> 'notice'", [taskId]))
  }

  commitPreDispatchFailure(answer: TransactionArgs<'wechatCommitPreDispatchFailure'>): Promise<boolean> {
    const commit = () => this.#db.tx('wechatCommitPreDispatchFailure', answer)
    return onceDespiteLoss(commit, () => this.#isStored(answer.outbox))
  }

  /** Something beside the answers, in the order in which it is said. False when the person has never written. */
  commitNotice(notice: TransactionArgs<'wechatCommitNotice'>): Promise<boolean> {
    const commit = () => this.#db.tx('wechatCommitNotice', notice)
    return onceDespiteLoss(commit, () => this.#isStored(notice.outbox))
  }

  /** Messages that are too old to be run: each person hears of all of them at once. */
  async answerExpired({
    bindingEpoch,
    now,
    describe,
  }: {
    readonly bindingEpoch: string
    readonly now: number
    readonly describe: (tasks: readonly ExpiredTask[]) => readonly OutboxChunk[]
  }): Promise<void> {
    const expired = await this.#db.query<ExpiredTask>(
      `SELECT id, peer_id AS peerId, payload_json AS payloadJson, platform_created_at AS platformCreatedAt
       FROM wechat_inbox WHERE binding_epoch = ? AND status = 'pending' AND attempts = 0 AND expires_at <= ? ORDER BY rowid`,
      [bindingEpoch, now],
    )
    for (const tasks of groupBy(expired, ({ peerId }) => peerId).values()) {
      const outbox = describe(tasks)
      const commit = () =>
        this.#db.tx('wechatCommitExpired', { bindingEpoch, now, outbox, taskIds: tasks.map(({ id }) => id) })
      await onceDespiteLoss(commit, () => this.#isStored(outbox))
    }
  }

  /** The person has written again: answers go out with the newest token, and those that wait at once. */
  async refreshPendingOutboxContext({
    bindingEpoch,
    peerId,
    contextToken,
    now,
  }: {
    readonly bindingEpoch: string
    readonly peerId: string
    readonly contextToken: string
    readonly now: number
  }): Promise<void> {
    const waiting = await this.#db.query<{ readonly id: string }>(
      `SELECT id FROM wechat_inbox WHERE binding_epoch = ? AND peer_id = ? AND (status = 'accepted_running'
         OR EXISTS (SELECT 1 FROM wechat_outbox WHERE task_id = wechat_inbox.id AND status = 'pending'))`,
      [bindingEpoch, peerId],
    )
    if (!waiting.length) return
    const contexts = waiting.map(({ id }) => ({
      taskId: id,
      context: this.#encrypt(contextToken, bindingEpoch, id),
    }))
    await repeatAfterLoss(() => this.#db.tx('wechatRefreshOutboxContexts', { bindingEpoch, peerId, now, contexts }))
  }

  /** In the order in which they are to be sent. After one that fails, the others of its person wait, too. */
  async listDueOutbox(bindingEpoch: string, now: number, limit = 20): Promise<readonly DueChunk[]> {
    type Row = Omit<DueChunk, 'contextToken'> & StoredContext
    const rows = await this.#db.query<Row>(
      `SELECT part.id, part.binding_epoch AS bindingEpoch, part.task_id AS taskId, part.client_id AS clientId, part.kind,
         part.chunk_index AS chunkIndex, part.text, coalesce(part.media_json, '[]') AS mediaJson, part.attempts,
         part.created_at AS createdAt, task.peer_id AS peerId, ${CONTEXT}
       FROM wechat_outbox AS part JOIN wechat_inbox AS task ON task.id = part.task_id
       WHERE part.binding_epoch = ? AND part.status = 'pending' AND part.next_retry_at <= ? AND NOT EXISTS (
         SELECT 1 FROM wechat_outbox AS earlier JOIN wechat_inbox AS other ON other.id = earlier.task_id
         WHERE earlier.binding_epoch = part.binding_epoch AND earlier.status = 'pending'
           AND earlier.next_retry_at > ? AND earlier.rowid < part.rowid AND other.peer_id = task.peer_id
       )
       ORDER BY part.rowid LIMIT ?`,
      [bindingEpoch, now, now, Math.min(Math.max(Math.floor(limit), 1), MAX_DUE)],
    )
    const unreadable = new Set<string>()
    const due: DueChunk[] = []
    for (const { nonce, ciphertext, tag, ...row } of rows) {
      if (unreadable.has(row.taskId)) continue
      const task = { bindingEpoch, taskId: row.taskId }
      const contextToken = await this.#decryptOrGiveUp({ nonce, ciphertext, tag }, task)
      if (contextToken === undefined) unreadable.add(row.taskId)
      else due.push({ ...row, contextToken })
    }
    return due
  }

  async markSent({ id: outboxId, bindingEpoch }: DueChunk): Promise<void> {
    await repeatAfterLoss(() => this.#db.tx('wechatNoteSent', { bindingEpoch, outboxId }))
  }

  async markSendFailed(chunk: DueChunk, now: number, failure: SendFailure): Promise<void> {
    const { id: outboxId, bindingEpoch } = chunk
    const args = {
      bindingEpoch,
      outboxId,
      errorCode: failure.errorCode,
      retryAt: findRetryTime(chunk, now, failure),
    }
    await repeatAfterLoss(() => this.#db.tx('wechatNoteSendFailure', args))
  }

  /** When the next part is due that waits; nothing while none does. Parts go out in order, so the first one tells. */
  async findNextDue(bindingEpoch: string): Promise<number | undefined> {
    const first = await this.#db.queryOne<{ readonly dueAt: number }>(
      `SELECT next_retry_at AS dueAt FROM wechat_outbox WHERE binding_epoch = ? AND status = 'pending' ORDER BY rowid LIMIT 1`,
      [bindingEpoch],
    )
    return first?.dueAt
  }

  destroy(): void {
    this.#dataKey?.fill(0)
    this.#dataKey = null
  }

  /** Without its context nobody can be answered, now or later: the message ends, and the others go on. */
  async #decryptOrGiveUp(context: StoredContext, task: OfTask): Promise<string | undefined> {
    try {
      return this.#decrypt(context, task.bindingEpoch, task.taskId)
    } catch (error) {
      if (!(error instanceof WechatContextCryptoError)) throw error
      await repeatAfterLoss(() => this.#db.tx('wechatFailTask', { ...task, errorCode: 'CONTEXT_UNREADABLE' }))
      return undefined
    }
  }

  #encrypt(token: string, bindingEpoch: string, taskId: string): StoredContext {
    return encryptWechatContextToken(token, this.#key(), bindingEpoch, taskId)
  }

  #decrypt(context: StoredContext, bindingEpoch: string, taskId: string): string {
    return decryptWechatContextToken(context, this.#key(), bindingEpoch, taskId)
  }

  #key(): Buffer {
    if (!this.#dataKey) throw new Error('This store of messages is closed.')
    return this.#dataKey
  }

  async #stands(taskId: string, status: string): Promise<true | undefined> {
    return this.#exists('SELECT 1 FROM wechat_inbox WHERE id = ? AND status = ?', [taskId, status])
  }

  async #isStored([first]: readonly OutboxChunk[]): Promise<true | undefined> {
    return this.#exists('SELECT 1 FROM wechat_outbox WHERE id = ?', [first?.id])
  }

  async #exists(sql: string, params: readonly unknown[]): Promise<true | undefined> {
    return (await this.#db.queryOne(sql, params)) ? true : undefined
  }
}

const CONTEXT = 'context_nonce AS nonce, context_ciphertext AS ciphertext, context_tag AS tag'

/**
 * For a write that may happen once only. When the database was lost with the answer, `findDone` looks whether it had
 * happened; nothing sends it again.
 */
function onceDespiteLoss<T>(write: () => Promise<T>, findDone: () => Promise<T | undefined>): Promise<T> {
  let wasSent = false
  return repeatAfterLoss(async () => {
    const done = wasSent ? await findDone() : undefined
    wasSent = true
    return done ?? write()
  })
}
