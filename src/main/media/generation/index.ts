/*
 * Takes orders for pictures and films, stores each new one before it is sent, and carries on those
 * that were interrupted. An order first joins one with the same key that is under way, then looks
 * for an earlier stored one, and only then asks for leave and begins. Two maps share the work in
 * progress, one by what is ordered and one by the stored id. Postponed orders go on through
 * resume, after a pause or when a source's models change. Creating this resumes nothing, so the
 * caller has to call resume for orders left by an earlier run.
 */
import { mediaCapabilityOf } from '@marnu/maker-shared/mediaPreferences'
import { createId } from '@paralleldrive/cuid2'
import type { Accounts } from '../../accounts/types'
import { errorText } from '../../foundation/errorCode'
import { Listeners } from '../../foundation/listeners'
import type { CaptureOwner, OwnerWork } from '../../foundation/ownerWork'
import { createStops } from '../../foundation/stops'
import { MediaFailure } from './answers'
import { Invocations, type StoredOrder } from './invocations'
import { ORDER_AGE_MS, POLLING, RETRY_MS } from './limits'
import { createModelChoice, type ModelChoiceOptions } from './modelChoice'
import { createOrderWork, type OrderPlace, type OrderWorkOptions, UNREACHABLE } from './orderWork'
import type { MediaGeneration, MediaModel, MediaOrder, OrderOutcome, OrderState } from './types'
import { keyOf } from './wishes'

export { MediaFailure } from './answers'
export type { ShownOrder } from './orderWork'
export { createOwnAccess } from './ownAccess'

export interface MediaGenerationOptions
  extends Pick<OrderWorkOptions, 'sources' | 'files' | 'show' | 'log'>,
    Pick<ModelChoiceOptions, 'router' | 'settings'> {
  readonly accounts: Pick<Accounts, 'getActiveAppSession'>
  readonly captureOwner: CaptureOwner
  readonly polling?: typeof POLLING
}

const MAX_LISTED = 20

export function createMediaGeneration(options: MediaGenerationOptions): MediaGeneration {
  const { accounts, captureOwner, sources, log, polling = POLLING } = options
  const stopped = new AbortController()
  const work = createOrderWork({ ...options, polling, signal: stopped.signal })
  const choice = createModelChoice({ ...options, listModels })
  const listeners = new Listeners<[]>('media models', log)
  const running = new Map<string, Promise<OrderOutcome>>()
  /** Orders that are looked at, asked about or at work, so that two that come together are one. */
  const byKey = new Map<string, Promise<OrderOutcome>>()
  let hasPostponed = false
  let retry: ReturnType<typeof setTimeout> | undefined

  function openPlace(): OrderPlace {
    const owner = captureOwner()
    const { mode, dataOwnerId } = accounts.getActiveAppSession()
    // Made anew for each call, so the next call sees a switch of account, while an order at work
    // keeps the place it began with.
    return { owner, invocations: new Invocations(owner.db, `${mode}:${dataOwnerId}`) }
  }

  function listModels(kind?: MediaModel['kind']): readonly MediaModel[] {
    return sources.flatMap((source) => source.listModels()).filter((model) => !kind || model.kind === kind)
  }

  /** One at a time works on an order. */
  function follow({ id }: StoredOrder, carryOut: () => Promise<OrderOutcome>): Promise<OrderOutcome> {
    // Resume may list an order that is still at work; it then gets the same promise, and carryOut
    // isn't called a second time.
    const known = running.get(id)
    if (known) return known
    // The removal runs in a later microtask, so the entry is set before it can be deleted.
    const outcome = carryOut().finally(() => running.delete(id))
    running.set(id, outcome)
    // This also handles the rejection for resume, which drops the promise; whoever awaits the
    // outcome still gets the error.
    outcome.then(
      (end) => {
        if (end.ok || !end.isPostponed) return
        hasPostponed = true
        // Only an unreachable service starts the timer, and one timer serves all such orders;
        // others that are postponed wait for a change of models or another resume. Unref lets the
        // process end meanwhile.
        if (end.code === UNREACHABLE) retry ??= setTimeout(goOnWithPostponed, RETRY_MS).unref()
      },
      (error) => log.error('an order is left for the next start', { id, error: errorText(error) }),
    )
    return outcome
  }

  const goOn = (place: OrderPlace, order: StoredOrder) => follow(order, () => work.goOn(place, order))

  function begin(place: OrderPlace, order: MediaOrder): Promise<OrderOutcome> {
    const { sessionId, model, wish } = order
    const stored: StoredOrder = {
      id: createId(),
      sessionId,
      key: keyOf(order),
      name: shortNameOf(wish.prompt),
      model,
      createdAt: Date.now(),
      state: 'pending',
      isTold: false,
    }
    return follow(stored, async () => {
      // Before anything is sent: what isn't stored would be paid for again after a crash.
      await place.invocations.create(stored, mediaCapabilityOf(model.kind, wish.pictures))
      // Only this call has the whole wish. The stored order keeps a name of at most 200
      // characters, so goOn has to manage without the full prompt.
      return work.begin(place, stored, wish)
    })
  }

  // Null means that a new order may begin: there is no earlier one, the latest has failed, or the
  // user has spoken since.
  async function findEarlier(place: OrderPlace, order: MediaOrder): Promise<OrderOutcome | null> {
    const earlier = await place.invocations.findLatest(keyOf(order))
    if (!earlier || earlier.state === 'failed') return null
    if (earlier.state === 'pending') return goOn(place, earlier)
    // Only complete and unknown are left here. A finished order that nobody was told of is
    // answered even if the user has spoken since; for the rest, a new message makes the same wish
    // a new order.
    const isUnheard = earlier.state === 'complete' && !earlier.isTold
    if (!isUnheard && (await hasUserSpokenSince(place.owner, earlier))) return null
    return work.outcomeOf(earlier)
  }

  async function resume(): Promise<void> {
    const place = openPlace()
    // Cleared before the orders go on, so that one that is postponed again can set it anew.
    hasPostponed = false
    // This has to come before listPending, which finds only rows of the present owner.
    await place.invocations.takeOver()
    await place.invocations.forgetOld(Date.now() - ORDER_AGE_MS)
    // Not awaited: resume ends once the orders are started, not when they are done.
    for (const order of await place.invocations.listPending()) void goOn(place, order)
  }

  function goOnWithPostponed(): void {
    clearTimeout(retry)
    retry = undefined
    if (hasPostponed) resume().catch((error) => log.warn('what was ordered waits', { error: errorText(error) }))
  }
  const stops = createStops(log)
  for (const source of sources) {
    stops.add(
      source.dispose,
      source.onModelsChanged(() => {
        goOnWithPostponed()
        listeners.call()
      }),
    )
  }

  return {
    listModels,
    getMediaPreferenceConfig: choice.getMediaPreferenceConfig,
    onModelsChanged: (listener) => listeners.add(listener),
    async order(order, allow) {
      const { model, wish } = order
      const source = sources.find(({ id }) => id === model.source)
      if (!source) throw unavailable(model)
      source.requireMakeable(model, wish)
      const key = keyOf(order)
      const known = byKey.get(key)
      // The second caller shares the outcome, and its own allow is never called.
      if (known) return known
      // Opened before the wait for allow, so that the order stays with the account that was active
      // when it came.
      const place = openPlace()
      const outcome = (async () => {
        const earlier = await findEarlier(place, order)
        if (earlier) return earlier
        // Asked only when a new order would begin; if it throws, nothing has been stored or sent.
        await allow()
        // The user may have taken their time, and switched it off.
        if (!listModels(model.kind).some(({ id }) => id === model.id)) throw unavailable(model)
        return begin(place, order)
      })().finally(() => byKey.delete(key))
      byKey.set(key, outcome)
      return outcome
    },
    noteTold: (id) => openPlace().invocations.noteTold(id),
    async listOrders(sessionId) {
      return (await openPlace().invocations.listOf(sessionId, MAX_LISTED)).map(describeOrder)
    },
    resume,
    isBusy: work.isBusy,
    dispose() {
      clearTimeout(retry)
      choice.dispose()
      listeners.clear()
      stopped.abort()
      stops.dispose()
    },
  }
}

function unavailable({ kind }: MediaModel): MediaFailure {
  const what = kind === 'image' ? '图像' : '视频'
  return new MediaFailure(`${what}模型不可用(可能已停用或来源凭证未就绪),本次生成已取消`, { code: 'NOT_AVAILABLE' })
}

/** By it the user finds the picture again, and hears what it shows. */
const shortNameOf = (prompt: string) => prompt.replace(/\s+/g, ' ').slice(0, 200)

const STATES = { pending: 'running', complete: 'done', failed: 'failed', unknown: 'unknown' } as const

function describeOrder({ id, name, model, state, result, reason }: StoredOrder): OrderState {
  return {
    id,
    prompt: name,
    model: model.modelId,
    state: STATES[state],
    ...(result && { url: result.url }),
    ...(reason && { reason }),
  }
}

/** What the app says by itself to let an agent go on is no new wish. */
async function hasUserSpokenSince({ db }: OwnerWork, { sessionId, createdAt }: StoredOrder): Promise<boolean> {
  // A message with missing or unreadable agent_meta counts as the user speaking; one whose
  // autoResume is true is passed over.
  const said = await db.queryOne(
    `SELECT 1 FROM messages WHERE session_id = ? AND role = 'user' AND created_at > ?
       AND CASE WHEN json_valid(agent_meta) THEN coalesce(json_extract(agent_meta, '$.autoResume'), 0) ELSE 0 END = 0
     LIMIT 1`,
    [sessionId, createdAt],
  )
  return said !== undefined
}
