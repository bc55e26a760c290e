import { setTimeout as wait } from 'node:timers/promises'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import { clientIdOf } from '../clientId'
import type { ImEvents, ImFinal } from '../types'
import { WechatIlinkError } from './ilink/ilinkError'
import type { WechatIlinkTransport } from './ilink/transport'
import type { WechatHost } from './index'
import { readOutboundWechatFile } from './outboundFile'
import { deliverDueChunks } from './tasks/delivery'
import { receiveUpdates } from './tasks/receive'
import { createReplyChunks, type Reply } from './tasks/replyChunks'
import { parseTaskPayload } from './tasks/taskPayload'
import { type ExpiredTask, readActiveBinding, type WechatTask, type WechatTaskStore } from './tasks/taskStore'

const IDLE_MS = 10 * 60_000
const MIN_PAUSE_MS = 500
const FAILURE_PAUSE_MS = 10_000
/** About a minute. */
const MAX_TRIES = 5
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
  const { db, network, files, decodeVoice, t, log } = host
  const partsOf = (reply: Reply) => createReplyChunks(reply, { nothing: t('im.turn.nothing'), cut: t('im.turn.cut') })
  let said = new AbortController()

  async function say(peerId: string, reply: Omit<Reply, 'kind'>): Promise<{ readonly messageId: string }> {
    const outbox = partsOf({ kind: 'notice', ...reply })
    if (!(await store.commitNotice({ bindingEpoch, peerId, now: Date.now(), outbox }))) {
      throw new Error('WeChat delivers only to who has written before')
    }
    said.abort()
    return { messageId: outbox[0]?.clientId ?? '' }
  }

  const describeExpired = (tasks: readonly ExpiredTask[]) => {
    const messages = tasks.map(
      ({ payloadJson }) => `• ${textOf(parseJsonRecord(payloadJson)?.text)?.slice(0, MAX_NAMED_CHARS) ?? '…'}`,
    )
    return partsOf({ kind: 'error', text: t('im.turn.tooOld', { messages: messages.join('\n') }) })
  }

  /** False when it is tried again later. */
  async function hand(task: WechatTask, signal: AbortSignal): Promise<boolean> {
    const { id: taskId, payloadJson, attempts } = task
    try {
      await events.onMessage(parseTaskPayload(payloadJson))
    } catch (error) {
      log.warn('a message from WeChat has not reached its session', { task: taskId.slice(-8), error: errorText(error) })
      if (attempts < MAX_TRIES || signal.aborted) {
        await store.releaseDispatch(bindingEpoch, taskId)
        return false
      }
      const outbox = partsOf({ kind: 'error', text: t('im.turn.notTaken') })
      const failure = { errorCode: 'NOT_TAKEN', outbox }
      await store.commitPreDispatchFailure({ bindingEpoch, taskId, now: Date.now(), ...failure })
      said.abort()
      return true
    }
    await store.markAccepted(bindingEpoch, taskId)
    return true
  }

  return {
    say,
    /** Goes out once, however often it is handed over. */
    async answer({ userId, replyTo, text, terminal, mediaAbsPaths }: ImFinal): Promise<void> {
      if (replyTo === undefined) return void (await say(userId, { text, mediaAbsPaths }))
      const taskId = clientIdOf({ channel: 'wechat', botContextId: botId, userId }, replyTo)
      const outbox = partsOf({ kind: KINDS[terminal], text, mediaAbsPaths })
      const { committed } = await store.commitTerminal({ bindingEpoch, taskId, now: Date.now(), outbox })
      if (committed) said.abort()
      // Another account was connected meanwhile, and its message is forgotten.
      else if (!(await store.wasAnswered(taskId))) await say(userId, { text, mediaAbsPaths })
    },
    /** Waits for messages, for some seconds. True when something has come. */
    async receive(signal: AbortSignal): Promise<boolean> {
      const binding = await readActiveBinding(db)
      if (binding?.bindingEpoch !== bindingEpoch) throw new Error('another account is connected')
      const receiving = { store, transport, fetch: network.fetch, botId, ownerId, files, decodeVoice, log }
      return (await receiveUpdates({ ...receiving, busyText: t('im.turn.tooMany') }, binding, signal)) !== 'idle'
    },
    /** Brings what has come into the sessions. False when some of it has to be tried again. */
    async handOver(signal: AbortSignal): Promise<boolean> {
      const now = Date.now()
      await store.endUnawaited(bindingEpoch, now)
      await store.answerExpired({ bindingEpoch, now, describe: describeExpired })
      while (!signal.aborted) {
        const task = await store.leaseNextTask({ bindingEpoch, now: Date.now() })
        if (!task) return true
        if (!(await hand(task, signal))) break
      }
      return false
    },
    /** Sends what was said, until it is aborted. */
    async deliver(signal: AbortSignal): Promise<void> {
      const describeMissing = (name: string) => t('im.turn.missingFile', { name })
      const delivery = {
        store,
        transport,
        readFile: readOutboundWechatFile,
        describeMissing,
        log,
        ...(onSent && { onSent }),
      }
      while (!signal.aborted) {
        let pause = IDLE_MS
        try {
          while (await deliverDueChunks(delivery, bindingEpoch, signal));
          const dueAt = await store.findNextDue(bindingEpoch)
          if (dueAt !== undefined) pause = Math.min(IDLE_MS, Math.max(MIN_PAUSE_MS, dueAt - Date.now()))
        } catch (error) {
          if (signal.aborted) return
          // Without a login the poll says so.
          const isKnown = error instanceof WechatIlinkError
          if (!isKnown) log.warn('answers wait to be sent to WeChat', { error: errorText(error) })
          pause = FAILURE_PAUSE_MS
        }
        const rest = { signal: AbortSignal.any([signal, said.signal]), ref: false }
        await wait(pause, undefined, rest).catch(() => {}) // there is something to send, or it is over
        said = new AbortController()
      }
    },
    close: () => store.destroy(),
  }
}

export type Mailbox = ReturnType<typeof createMailbox>
