import { randomUUID } from 'node:crypto'
import { isTerminalTurnEvent, type SessionEvent } from '@marnu/maker-shared/agentEvents'
import { groupBy } from '@marnu/maker-shared/groupBy'
import { findOtherClaude } from '@marnu/maker-shared/modelFamilies'
import { type ModelUse, mergeModels, type StatusWithUse, type UsageByModel } from '@marnu/maker-shared/modelUse'
import type { ObservedTask } from '@marnu/maker-shared/subagents'
import type { Accounts } from '../accounts'
import type { LiveSession } from '../engine'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { ModelCatalogStore, ProviderGroups, UsedTokens } from '../providers'
import { Ledger, type Used } from './ledger'
import { OwnPrices } from './ownPrices'
import { PriceList } from './priceList'
import { type PricedUse, priceUses } from './prices'
import { type Share, shareOut } from './shareOut'

export { guestOf, readUseOf } from './useOfOthers'

export interface SpendingOptions {
  readonly captureOwner: CaptureOwner
  readonly accounts: Pick<Accounts, 'ownerScopedUserDataPath'>
  readonly catalog: Pick<ModelCatalogStore, 'getActiveCatalog'>
  /** The provider and model that a session is set to. */
  readonly readSetup: (sessionId: string) => Promise<SessionSetup | null>
  /** Another provider may stand in for the session's own. */
  readonly groups: Pick<ProviderGroups, 'servedBy' | 'servedRequests' | 'noteTurnEnd'>
}

export type UsedByOthers = Omit<UsedTokens, 'purpose'>

interface SessionSetup {
  readonly providerId?: string | null
  readonly model: string
  readonly fastMode?: boolean
}

interface KnownSetup {
  readonly generation: number | undefined
  setup: SessionSetup
}

export type Spending = ReturnType<typeof createSpending>

/** Reckons what agents use at the price of that moment, and writes it down. */
export function createSpending({ captureOwner, accounts, catalog, readSetup, groups }: SpendingOptions) {
  const log = createLogger('spending')
  const list = new PriceList(catalog)
  const own = new OwnPrices(accounts, log)
  const ledger = new Ledger(log)
  const setups = new WeakMap<LiveSession, KnownSetup>()

  /** What a turn begins with holds until its end, whatever the user chooses meanwhile for the next one. */
  function noteTurn(session: LiveSession, generation: number | undefined): void {
    const before = setups.get(session)
    if (generation === undefined || before?.generation === generation) return
    const known: KnownSetup = { generation, setup: before?.setup ?? { model: '' } }
    setups.set(session, known)
    readSetup(session.id).then(
      (setup) => {
        if (setup) known.setup = setup
      },
      (error) => log.warn('the provider of a session is not known', { sessionId: session.id, error: errorText(error) }),
    )
  }

  /** One entry for each model of each provider. */
  function reckon(
    session: LiveSession,
    at: Date,
    { byModel = [], isCostEstimate = false }: Counted,
  ): readonly PricedUse[] {
    const { providerId: chosen = null, model = '', fastMode: isFast = false } = setups.get(session)?.setup ?? {}
    const { id: sessionId, agentKind } = session
    /** Each model has its own limits, so one can be served elsewhere than the rest. */
    const sharesOf = (use: ModelUse): readonly Share[] => {
      if (use.providerId) return [{ providerId: use.providerId, use }]
      if (!chosen) return [{ providerId: null, use }]
      const asked = { sessionId, providerId: chosen, model: use.model || model }
      const shares = shareOut(use, groups.servedRequests(asked))
      const server = () => groups.servedBy(asked) ?? groups.servedBy({ ...asked, model }) ?? chosen
      return shares.length ? shares : [{ providerId: server(), use }]
    }
    const byProvider = groupBy(byModel.flatMap(sharesOf), ({ providerId }) => providerId)
    return [...byProvider].flatMap(([providerId, shares]) => {
      const usedWith = { agentKind, providerId, model, isSubscription: isCostEstimate, isFast, at }
      const uses = shares.map(({ use }) => use)
      return priceUses(uses, usedWith, { list, own })
    })
  }

  function count(session: LiveSession, use: Pick<Used, 'useId' | 'isSoFar'>, used: Counted) {
    const { id: sessionId, agentKind } = session
    const at = new Date()
    const uses = reckon(session, at, used)
    ledger.note(captureOwner(), { ...use, sessionId, agentKind, at, uses })
    return mergeModels(uses)
  }

  function countRequest(
    { agentKind, providerId, model, ...tokens }: UsedByOthers,
    forWhom: Pick<Used, 'usedFor'> = {},
  ): void {
    const at = new Date()
    const uses = priceUses([tokens], { agentKind, providerId, model, isSubscription: false, at }, { list, own })
    ledger.note(captureOwner(), { useId: randomUUID(), sessionId: null, agentKind, at, uses, ...forWhom })
  }

  function countSoFar(session: LiveSession, event: SessionEvent): SessionEvent {
    if (event.type !== 'status') return event
    const { usedSoFar, ...data }: StatusWithUse = event.data
    if (!usedSoFar) return event
    const useId = `${session.instanceId}:${event.sessionTurnGeneration}`
    if (event.sessionTurnGeneration !== undefined) count(session, { useId, isSoFar: true }, usedSoFar)
    return { ...event, data }
  }

  return {
    list,
    own,
    /** The user has removed it: what they paid there says nothing of a later one. */
    async forgetProvider(providerId: string): Promise<void> {
      await own
        .forget(providerId)
        .catch((error) => log.warn('the prices of a removed provider stay', { providerId, error: errorText(error) }))
    },
    /** Counts what an event says was used. The end of a turn then tells what each model has cost. */
    countEvent(session: LiveSession, event: SessionEvent): SessionEvent {
      const { sessionTurnGeneration: generation, turnScope } = event
      if (event.type === 'agent_task_update') {
        const { usedBeside, usedInAll }: ObservedTask = event.data
        if (usedBeside?.length) count(session, { useId: randomUUID() }, { byModel: usedBeside })
        if (!usedInAll) return event
        // Counted it is with its turns, or with what was used beside them.
        const byModel = mergeModels(reckon(session, new Date(), usedInAll))
        const told: ObservedTask = { ...event.data, usedInAll: { byModel } }
        return { ...event, data: told }
      }
      if (turnScope === 'background') return event
      if ((event.type !== 'done' && event.type !== 'error') || !isTerminalTurnEvent(event)) {
        noteTurn(session, generation)
        return countSoFar(session, event)
      }
      const usage: UsageByModel | undefined = event.data.usage
      const useId = `${session.instanceId}:${generation ?? randomUUID()}`
      const byModel = usage?.byModel && count(session, { useId }, usage)
      groups.noteTurnEnd(session.id)
      if (!byModel) return event
      const otherModel = findOtherClaude(setups.get(session)?.setup.model ?? '', byModel)
      const priced: UsageByModel = { ...usage, byModel, ...(otherModel && { otherModel }) }
      if (event.type === 'done') return { ...event, data: { ...event.data, usage: priced } }
      return { ...event, data: { ...event.data, usage: priced } }
    },
    /** The app's own requests, which belong to no session. */
    countSmallJob({ purpose: _, ...used }: UsedTokens): void {
      countRequest(used)
    },
    /** What a model here has done for another device of the account, or for a guest: `usedFor` names it. */
    countForOthers(used: UsedByOthers, usedFor: string): void {
      countRequest(used, { usedFor })
    },
  }
}

type Counted = Pick<UsageByModel, 'byModel' | 'isCostEstimate'>
