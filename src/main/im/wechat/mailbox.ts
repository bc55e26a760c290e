/*
 * Carries messages from WeChat into the sessions and answers back, with the task store between
 * every two steps. receive stores what has come, handOver leases the stored tasks and passes them
 * to onMessage, answer and say store the parts of a reply, and deliver sends those that are due.
 * The two directions meet only in the store. Two AbortControllers serve as bells: `came` wakes
 * whoever waits for messages, `said` wakes the delivery. The bells only shorten waits, since the
 * loops look into the store again after a limit anyway.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { StagedMessage } from '../bot'
import { clientIdOf } from '../clientId'
import { discardFiles } from '../files'
import type { ImEvents, ImFinal, StagedFile } from '../types'
import { WechatIlinkError } from './ilink/ilinkError'
import type { WechatIlinkTransport } from './ilink/transport'
import type { WechatHost } from './index'
import { readOutboundWechatFile } from './outboundFile'
import { deliverDueChunks } from './tasks/delivery'
import { receiveUpdates } from './tasks/receive'
import { fetchFiles } from './tasks/receivedFiles'
import { createReplyChunks, MAX_FILES, type Reply } from './tasks/replyChunks'
import { parseTaskPayload, type StoredMessage } from './tasks/taskPayload'
import { type ExpiredTask, readActiveBinding, type WechatTask, type WechatTaskStore } from './tasks/taskStore'

const IDLE_MS = 10 * 60_000
/**
 * Keeps a part that is overdue from turning the delivery into a loop without a pause.
 */
const MIN_PAUSE_MS = 500
const FAILURE_PAUSE_MS = 10_000
/**
 * Twelve tries with this pause between them make up the minute below.
 */
const HAND_OVER_PAUSE_MS = 5000
/** About a minute. */
const MAX_TRIES = 12
const MAX_NAMED_CHARS = 200
const KINDS = { done: 'final', aborted: 'interrupted', error: 'error' } as const

export interface MailboxDeps {
  readonly host: WechatHost
  readonly events: Pick<ImEvents, 'onMessage'>
  readonly store: WechatTaskStore
  readonly transport: WechatIlinkTransport
  readonly bindingEpoch: string
  readonly botId: string
  readonly ownerId: string
  readonly onSent?: (messageId: string) => void
}

/** What one account receives and says. Both are stored before anything else happens, and go on with the next start. */
export function createMailbox(deps: MailboxDeps) {
  const { host, events, store, transport, bindingEpoch, botId, ownerId, onSent } = deps
  const { db, network, files, deleteFile, decodeVoice, t, log } = host
  const words = {
    ...{ nothing: t('im.turn.nothing'), cut: t('im.turn.cut') },
    missingFiles: (count: number) => t('im.turn.missingFiles', { count: String(count) }),
  }
  const partsOf = (reply: Reply) => createReplyChunks(reply, words)
  // An aborted controller cannot be used again, so the waiter puts a new one in place after each
  // wait. A bell that rings while nobody waits is not lost: the next wait ends at once.
  let said = new AbortController()
  let came = new AbortController()

  async function say(peerId: string, reply: Omit<Reply, 'kind'>): Promise<{ readonly messageId: string }> {
    // The parts are committed before the bell rings, so the delivery finds them when it wakes.
    const outbox = partsOf({ kind: 'notice', ...reply })
    if (!(await store.commitNotice({ bindingEpoch, peerId, now: Date.now(), outbox }))) {
      throw new Error('WeChat delivers only to who has written before')
    }
    said.abort()
    return { messageId: outbox[0]?.clientId ?? '' }
  }

  // All expired messages share one reply. Each is cut to 200 characters, and one without a
  // readable text appears as '…'.
  const describeExpired = (tasks: readonly ExpiredTask[]) => {
    const messages = tasks.map(
      ({ payloadJson }) => `• ${textOf(parseJsonRecord(payloadJson)?.text)?.slice(0, MAX_NAMED_CHARS) ?? '…'}`,
    )
    return partsOf({ kind: 'error', text: t('im.turn.tooOld', { messages: messages.join('\n') }) })
  }

  const receivedFiles = { fetch: network.fetch, files, decodeVoice, log }

  async function fetchAll(stored: StoredMessage, signal: AbortSignal): Promise<StagedMessage> {
    // Without media there is no download to wait for, so nothing needs to run beside it.
    if (!stored.media?.length && !stored.quotedMedia?.length) return fetchFiles(receivedFiles, stored, signal)
    const fetched = new AbortController()
    // The catch is attached right away: trouble with the orders is only logged and does not spoil
    // the download.
    const passing = letOrdersPass(fetched.signal, signal).catch((error) =>
      log.warn('orders from WeChat wait for a file', { error: errorText(error) }),
    )
    try {
      return await fetchFiles(receivedFiles, stored, signal)
    } finally {
      // Ends letOrdersPass however the download went. Awaiting it makes sure that no order is
      // still being handed over when this message goes on.
      fetched.abort()
      await passing
    }
  }

  /** Whoever wants the agent to stop does not wait for a file. */
  async function letOrdersPass(fetched: AbortSignal, signal: AbortSignal): Promise<void> {
    while (!fetched.aborted && !signal.aborted) {
      const order = await store.leaseNextTask({ bindingEpoch, now: Date.now(), ordersOnly: true })
      // After an order that went through, the next one is tried at once. With none there, or one
      // that failed, it waits for the bell, the end of the download or five seconds.
      if (order && (await hand(order, signal))) continue
      await untilSomethingComes(HAND_OVER_PAUSE_MS, AbortSignal.any([fetched, signal]))
    }
  }

  async function untilSomethingComes(limitMs: number, signal: AbortSignal): Promise<void> {
    // With `ref: false` the timer does not keep the process alive.
    const rest = { signal: AbortSignal.any([signal, came.signal]), ref: false }
    await wait(limitMs, undefined, rest).catch(() => {}) // something has come, or it is over
    came = new AbortController()
  }

  /** False when it is tried again later. */
  async function hand(task: WechatTask, signal: AbortSignal): Promise<boolean> {
    const { id: taskId, payloadJson, attempts } = task
    // Declared outside the try so that the catch can discard files which were fetched for a
    // session that did not take them.
    let staged: readonly StagedFile[] = []
    try {
      const message = await fetchAll(parseTaskPayload(payloadJson), signal)
      staged = message.attachments
      // The download may have ended just as the mailbox was stopped; then the message is released
      // below instead of reaching a session.
      signal.throwIfAborted()
      await events.onMessage(message)
    } catch (error) {
      await discardFiles(staged)
      log.warn('a message from WeChat has not reached its session', { task: taskId.slice(-8), error: errorText(error) })
      // After an abort the task is released whatever its count, so stopping the app never counts
      // as the final failure. Otherwise a task with 11 attempts is released and one with 12 gets
      // an error reply.
      if (attempts < MAX_TRIES || signal.aborted) {
        await store.releaseDispatch(bindingEpoch, taskId)
        return false
      }
      const outbox = partsOf({ kind: 'error', text: t('im.turn.notTaken') })
      const failure = { errorCode: 'NOT_TAKEN', outbox }
      await store.commitPreDispatchFailure({ bindingEpoch, taskId, now: Date.now(), ...failure })
      said.abort()
      // True, because the task is finished with its error reply and must not hold up the ones
      // after it.
      return true
    }
    // Stands outside the try: the session has the message now, so an error here must not discard
    // its files or tell the user that it was not taken.
    await store.markAccepted(bindingEpoch, taskId)
    return true
  }

  /** Brings what has come into the sessions. False when some of it has to be tried again. */
  async function handOver(signal: AbortSignal): Promise<boolean> {
    const now = Date.now()
    await store.endUnawaited(bindingEpoch)
    await store.answerExpired({ bindingEpoch, now, describe: describeExpired })
    while (!signal.aborted) {
      // Takes the time anew for each lease, since handing over one message can last as long as its
      // files take.
      const task = await store.leaseNextTask({ bindingEpoch, now: Date.now() })
      if (!task) return true
      // Stops at the first message that failed, so that later ones do not overtake it.
      if (!(await hand(task, signal))) break
    }
    return false
  }

  return {
    say,
    /** Goes out once, however often it is handed over. */
    async answer({ userId, replyTo, text, terminal, files: given }: ImFinal): Promise<void> {
      // allSettled, so a file that cannot be deleted does not hold back the answer.
      const discard = (unused: ImFinal['files']) => Promise.allSettled(unused.map(({ absPath }) => deleteFile(absPath)))
      await discard(given.slice(MAX_FILES))
      if (replyTo === undefined) return void (await say(userId, { text, files: given }))
      // Derived from the message alone, so an answer that is handed over again after a restart
      // meets the same task.
      const taskId = clientIdOf({ channel: 'wechat', botContextId: botId, userId }, replyTo)
      const outbox = partsOf({ kind: KINDS[terminal], text, files: given })
      // When nothing is committed, wasAnswered tells a repeated answer from one whose task is not
      // there; the latter goes out as a message of its own.
      const { committed } = await store.commitTerminal({ bindingEpoch, taskId, now: Date.now(), outbox })
      if (committed) said.abort()
      // Another account was connected meanwhile, and its message is forgotten.
      else if (!(await store.wasAnswered(taskId))) await say(userId, { text, files: given })
      else await discard(given)
    },
    /** Waits for messages, for some seconds. */
    async receive(signal: AbortSignal): Promise<void> {
      // Read anew for each poll, because the cursor in it moves on. The epoch check keeps this
      // mailbox from receiving for an account that was connected later.
      const binding = await readActiveBinding(db)
      if (binding?.bindingEpoch !== bindingEpoch) throw new Error('another account is connected')
      const receiving = { store, transport, botId, ownerId, busyText: t('im.turn.tooMany') }
      if ((await receiveUpdates(receiving, binding, signal)) !== 'idle') came.abort()
    },
    handOver,
    /** Does so whenever something has come, until it is aborted. */
    async keepHandingOver(signal: AbortSignal): Promise<void> {
      while (!signal.aborted) {
        // A failure of the store becomes a false, so the loop goes on and tries again after five
        // seconds.
        const isDone = await handOver(signal).catch((error) => {
          log.warn('messages from WeChat wait for the database', { error: errorText(error) })
          return false
        })
        await untilSomethingComes(isDone ? IDLE_MS : HAND_OVER_PAUSE_MS, signal)
      }
    },
    /** Sends what was said, until it is aborted. */
    async deliver(signal: AbortSignal): Promise<void> {
      const describeMissing = (name: string) => t('im.turn.missingFile', { name })
      const replaced = { describeMissing, refusedText: t('im.turn.refused') }
      const delivery = {
        store,
        transport,
        readFile: readOutboundWechatFile,
        deleteFile,
        ...replaced,
        log,
        ...(onSent && { onSent }),
      }
      while (!signal.aborted) {
        let pause = IDLE_MS
        try {
          // Repeats without a pause as long as a round reports that there may be more.
          while (await deliverDueChunks(delivery, bindingEpoch, signal));
          const dueAt = await store.findNextDue(bindingEpoch)
          // A part due in 200 ms, or overdue, is waited for 500 ms; one due in an hour makes the
          // loop look again after ten minutes.
          if (dueAt !== undefined) pause = Math.min(IDLE_MS, Math.max(MIN_PAUSE_MS, dueAt - Date.now()))
        } catch (error) {
          // An error that comes with the abort belongs to the stopping and is not logged.
          if (signal.aborted) return
          // Without a login the poll says so.
          const isKnown = error instanceof WechatIlinkError
          if (!isKnown) log.warn('answers wait to be sent to WeChat', { error: errorText(error) })
          pause = FAILURE_PAUSE_MS
        }
        // A new answer also cuts short the pause after a failure. The new controller comes only
        // after the wait, so a bell that rang during the sending still counts.
        const rest = { signal: AbortSignal.any([signal, said.signal]), ref: false }
        await wait(pause, undefined, rest).catch(() => {}) // there is something to send, or it is over
        said = new AbortController()
      }
    },
    close: () => store.destroy(),
  }
}

export type Mailbox = ReturnType<typeof createMailbox>
