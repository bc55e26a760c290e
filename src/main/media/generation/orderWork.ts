/*
 * Carries an order from sending to an end that is stored and shown. `begin` sends a new order and
 * `goOn` takes up a stored one; both run inside `carryOut`, which turns what they throw into an
 * outcome. Bytes pass through `keep` and `deliver`, which store file and result before the row is
 * shown and the order completed, so a later run can continue from what is stored. `settle` decides
 * whether a fault postpones the order, fails it or leaves its outcome unknown. The set `nameless`
 * is shared by all orders of one instance and feeds `isBusy`.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { MEDIA_TYPES, parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import type { MediaResult, OrderedMedia } from '@marnu/maker-shared/mediaResults'
import { errorCode, errorText } from '../../foundation/errorCode'
import { OwnerScopeSupersededError, type OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import type { MediaFiles } from '../mediaStore'
import { CUT_OFF, causeOf, MediaFailure, NEVER_SENT } from './answers'
import type { Invocations, StoredOrder } from './invocations'
import { FILM_LIMIT_MS, type POLLING } from './limits'
import type { MediaSource, MediaWish, OrderOutcome, PlacedOrder } from './types'

export interface ShownOrder {
  readonly sessionId: string
  readonly clientId: string
  readonly createdAt: number
  readonly media: OrderedMedia
}

export interface OrderWorkOptions {
  readonly sources: readonly MediaSource[]
  readonly files: Pick<MediaFiles, 'keep' | 'pathOf'>
  /** Writes a row of the conversation, or what it has become. */
  readonly show: (owner: OwnerWork, row: ShownOrder) => Promise<unknown>
  readonly polling: typeof POLLING
  readonly signal: AbortSignal
  readonly log: Logger
}

/** Whose order it is, and where it is stored. */
export interface OrderPlace {
  readonly owner: OwnerWork
  readonly invocations: Invocations
}

/** Codes of an order that goes on once its provider is connected again. */
const CONNECTION_FAULTS = ['LOGIN_REFUSED', 'NOT_CONNECTED', 'CONNECTION_CHANGED']
/** It goes on after a while, too. */
export const UNREACHABLE = 'UNREACHABLE'

/** What becomes of an order, step by step. After each step is stored how far it is. */
export function createOrderWork({ sources, files, show, polling, signal, log }: OrderWorkOptions) {
  /** What has been sent, and has no name yet: it would be lost with the app. */
  const nameless = new Set<string>()

  // Each state of an order is shown under the same `clientId` and its original `createdAt`, so a
  // later state can be matched to the earlier row.
  const tell = ({ owner }: OrderPlace, order: StoredOrder, media: OrderedMedia) =>
    show(owner, { sessionId: order.sessionId, clientId: order.id, createdAt: order.createdAt, media })

  const aboutOf = ({ name, model: { kind } }: StoredOrder) => ({ kind, name })

  function outcomeOf({ id, result, reason, state }: StoredOrder): OrderOutcome {
    const blob = result && parseBlobUrl(result.url)
    // A result whose address can't be parsed doesn't count as success; the order then falls
    // through to the two refusals below.
    if (result && blob) return { ok: true, id, result, file: files.pathOf(blob) }
    if (state === 'unknown') return { ok: false, id, code: 'OUTCOME_UNKNOWN', message: CUT_OFF }
    return { ok: false, id, code: 'REFUSED', message: reason ?? 'It was not made.' }
  }

  /** Who makes it, and what they are told of the order. */
  function placed({ owner }: OrderPlace, { id, model }: StoredOrder): readonly [MediaSource, PlacedOrder] {
    const source = sources.find((one) => one.id === model.source)
    // Nobody asks with the key of another owner.
    if (!owner.isCurrent()) throw new OwnerScopeSupersededError()
    if (source) return [source, { id, model, owner, signal }]
    throw new MediaFailure(`nobody reaches ${model.providerName} now`, { code: 'NOT_CONNECTED' })
  }

  async function deliver(place: OrderPlace, order: StoredOrder, result: MediaResult): Promise<OrderOutcome> {
    // The row is shown before the order is completed. If showing fails, the result is already
    // stored, so `settle` postpones the order and `goOn` delivers it again without asking the
    // service.
    await tell(place, order, { state: 'done', ...result })
    await place.invocations.complete(order.id)
    return outcomeOf({ ...order, result })
  }

  async function keep(place: OrderPlace, order: StoredOrder, bytes: Buffer): Promise<OrderOutcome> {
    const { kind, providerId, modelId } = order.model
    const { url } = await files.keep(bytes, '').catch((error) => {
      // Everything else, such as a full disk, says nothing of the bytes.
      if (/unsupported media type/.test(errorText(error))) throw notMade(kind, 'something unknown')
      throw error
    })
    const mimeType = MEDIA_TYPES[parseBlobUrl(url)?.ext ?? ''] ?? ''
    // A missing or unlisted file ending gives an empty type, which fails this check as well. With
    // kind `video`, `video/mp4` passes and `image/png` is refused.
    if (!mimeType.startsWith(kind)) throw notMade(kind, mimeType)
    const result = { kind, url, mimeType, name: order.name, providerId, model: modelId }
    // From here on the order can no longer fail for good: `settle` finds the stored result and
    // postpones instead.
    await place.invocations.noteResult(order.id, result)
    return deliver(place, order, result)
  }

  /** Asks until it is made. Mostly that is a film. */
  async function awaitMade(
    place: OrderPlace,
    order: StoredOrder,
    taskId: string,
    { mayWait = false } = {},
  ): Promise<OrderOutcome> {
    // This sets only the pace of asking. The time limit below counts from `order.createdAt`, so an
    // order resumed after the limit is still asked for once before it is given up.
    const began = Date.now()
    let isSaidToWait = mayWait
    for (;;) {
      let fault: string | undefined
      try {
        const [source, mine] = placed(place, order)
        const made = await source.fetchMade(mine, taskId)
        // The `await` keeps faults of `keep` inside this `try`: a full disk leads to another
        // round, while bytes of the wrong kind throw a `MediaFailure` and end the loop.
        if (made) return await keep(place, order, made)
        // The first answer that the film is still being made clears the note that the order waits
        // for its provider. Later rounds don't write the row again.
        if (isSaidToWait) await tell(place, order, { state: 'running', ...aboutOf(order) })
        isSaidToWait = false
      } catch (error) {
        const isFinal = error instanceof MediaFailure || error instanceof OwnerScopeSupersededError
        if (isFinal || signal.aborted) throw error
        fault = errorText(error)
        log.info('an order is asked for again', { id: order.id, error: fault })
      }
      if (Date.now() - order.createdAt > FILM_LIMIT_MS) {
        // A fault in the last round says nothing about the film, so this code lets `settle`
        // postpone the order. Without a fault the service has plainly said "not yet" for too long,
        // and the order fails.
        if (fault) throw new MediaFailure(fault, { code: UNREACHABLE })
        throw new MediaFailure(`it was not ready after ${FILM_LIMIT_MS / 60_000} minutes`)
      }
      const isFirst = Date.now() - began < polling.firstForMs
      // An abort makes the pause reject. That happens outside the `try`, so it leaves the loop at
      // once and `carryOut` answers `INTERRUPTED`.
      await sleep(isFirst ? polling.firstPauseMs : polling.laterPauseMs, undefined, { signal })
    }
  }

  async function begin(place: OrderPlace, order: StoredOrder, wish: MediaWish): Promise<OrderOutcome> {
    const [source, mine] = placed(place, order)
    let taskId: string | undefined
    nameless.add(order.id)
    try {
      const made = await source.make(mine, wish, async (name) => {
        taskId = name
        // The name is stored before the order leaves `nameless`; the other way round, `isBusy`
        // could answer false while a crash would still lose the order.
        await place.invocations.noteTask(order.id, name)
        nameless.delete(order.id)
        await tell(place, order, { state: 'running', ...aboutOf(order) })
      })
      // The `await` holds back the `finally` until the bytes are kept, so a picture without a task
      // name counts as busy until then.
      if (made) return await keep(place, order, made)
    } finally {
      nameless.delete(order.id)
    }
    if (taskId === undefined) throw new MediaFailure('the service has made nothing')
    return awaitMade(place, { ...order, taskId }, taskId)
  }

  async function goOn(place: OrderPlace, order: StoredOrder): Promise<OrderOutcome> {
    if (order.result) return deliver(place, order, order.result)
    if (order.taskId) return awaitMade(place, order, order.taskId, { mayWait: true })
    // Neither result nor name was stored, so nobody can be asked what became of it. It ends as
    // unknown and isn't sent a second time from here.
    await tell(place, order, { state: 'failed', ...aboutOf(order) })
    await place.invocations.fail(order.id, 'unknown')
    return outcomeOf({ ...order, state: 'unknown' })
  }

  async function settle(place: OrderPlace, order: StoredOrder, error: unknown): Promise<OrderOutcome> {
    const { id, model } = order
    // The order passed in may be older than the name or result that `begin` has stored since, so
    // both are read afresh.
    const { taskId, result } = (await place.invocations.find(id)) ?? order
    const failure = error instanceof MediaFailure ? error : new MediaFailure(errorText(error), { code: UNREACHABLE })
    const { code, message, told } = failure
    log.warn('a medium was not made', { id, providerId: model.providerId, model: model.modelId, code, reason: told })
    const needsConnection = CONNECTION_FAULTS.includes(code)
    // Only an order with something to come back to is postponed: a stored result whatever the
    // fault, or a task name when the connection is at fault or the service out of reach.
    if (result || (taskId && (needsConnection || code === UNREACHABLE))) {
      if (needsConnection)
        await tell(place, order, { state: 'running', ...aboutOf(order), waitsFor: model.providerName })
      return { ok: false, id, code, message, isPostponed: true }
    }
    // `failure !== error` holds when the error was no `MediaFailure`. Take a picture without a
    // task name: if the cause has a code listed in `NEVER_SENT`, it fails as `UNREACHABLE`; with
    // any other code, or none, the service may have made it, and the outcome is unknown.
    const isCutOff = failure !== error && !NEVER_SENT.includes(errorCode(causeOf(error)) ?? '')
    const isUnknown = code === 'OUTCOME_UNKNOWN' || (!taskId && isCutOff)
    // A picture has no place in the conversation before it is there: its agent tells what went wrong.
    if (taskId) await tell(place, order, { state: 'failed', ...aboutOf(order), ...(!isUnknown && { reason: told }) })
    await place.invocations.fail(id, isUnknown ? 'unknown' : 'failed', told)
    if (isUnknown) {
      // The message may already begin with `CUT_OFF`, which must not stand there twice.
      const about = message.startsWith(CUT_OFF) ? message : `${CUT_OFF} (${message})`
      return { ok: false, id, code: 'OUTCOME_UNKNOWN', message: about }
    }
    return { ok: false, id, code, message }
  }

  const carryOut = async (place: OrderPlace, order: StoredOrder, work: () => Promise<OrderOutcome>) => {
    try {
      return await work()
    } catch (error) {
      // Nothing is written here, so the stored order stays as it is and can be taken up again.
      if (signal.aborted || !place.owner.isCurrent()) {
        return { ok: false, id: order.id, code: 'INTERRUPTED', message: 'It goes on later.' } as const
      }
      return settle(place, order, error)
    }
  }

  return {
    outcomeOf,
    isBusy: () => nameless.size > 0,
    begin: (place: OrderPlace, order: StoredOrder, wish: MediaWish) =>
      carryOut(place, order, () => begin(place, order, wish)),
    goOn: (place: OrderPlace, order: StoredOrder) => carryOut(place, order, () => goOn(place, order)),
  }
}

/**
 * Being a `MediaFailure`, this ends the order; a plain error would make `awaitMade` fetch the file
 * again.
 */
const notMade = (kind: 'image' | 'video', sent: string) =>
  new MediaFailure(
    kind === 'image'
      ? '图片通道返回的数据不是有效图片,本次生成已取消'
      : `the service has sent ${sent} in place of a film`,
  )
