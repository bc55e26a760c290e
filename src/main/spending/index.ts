import { randomUUID } from 'node:crypto'
import { isTerminalTurnEvent, type SessionEvent } from '@marnu/maker-shared/agentEvents'
import { findOtherClaude } from '@marnu/maker-shared/modelFamilies'
import { mergeModels, type UsageByModel } from '@marnu/maker-shared/modelUse'
import type { ObservedTask } from '@marnu/maker-shared/subagents'
import type { Accounts } from '../accounts'
import type { LiveSession } from '../engine'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { ModelCatalogStore, UsedTokens } from '../providers'
import { Ledger } from './ledger'
import { OwnPrices } from './ownPrices'
import { PriceList } from './priceList'
import { priceUses } from './prices'

export interface SpendingOptions {
  readonly captureOwner: CaptureOwner
  readonly accounts: Pick<Accounts, 'ownerScopedUserDataPath'>
  readonly catalog: Pick<ModelCatalogStore, 'getActiveCatalog'>
  /** The provider and model that a session is set to. */
  readonly readSetup: (sessionId: string) => Promise<SessionSetup | null>
  /** Another provider may stand in for the session's own. */
  readonly servedBy: (use: {
    readonly sessionId: string
    readonly providerId: string
    readonly model: string
  }) => string | undefined
}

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
export function createSpending({ captureOwner, accounts, catalog, readSetup, servedBy }: SpendingOptions) {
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

  function count(session: LiveSession, useId: string, { byModel = [], isCostEstimate = false }: Counted) {
    const { providerId: chosen = null, model = '', fastMode: isFast = false } = setups.get(session)?.setup ?? {}
    const { id: sessionId, agentKind } = session
    /** Each model has its own limits, so one can be served elsewhere than the rest. */
    const serverOf = (used: string) => (chosen ? servedBy({ sessionId, providerId: chosen, model: used }) : undefined)
    const usual = serverOf(model) ?? chosen
    const at = new Date()
    const usedWith = { agentKind, model, isSubscription: isCostEstimate, isFast, at }
    const priced = byModel.flatMap((use) =>
      priceUses([use], { ...usedWith, providerId: serverOf(use.model ?? '') ?? usual }, { list, own }),
    )
    const uses = mergeModels(priced)
    ledger.note(captureOwner(), { useId, sessionId, agentKind, at, uses })
    return uses
  }

  return {
    list,
    own,
    /** Counts what an event says was used. The end of a turn then tells what each model has cost. */
    countEvent(session: LiveSession, event: SessionEvent): SessionEvent {
      const { sessionTurnGeneration: generation, turnScope } = event
      if (event.type === 'agent_task_update') {
        const { usedBeside }: Partial<ObservedTask> = event.data
        if (usedBeside?.length) count(session, randomUUID(), { byModel: usedBeside })
        return event
      }
      if (turnScope === 'background') return event
      if ((event.type !== 'done' && event.type !== 'error') || !isTerminalTurnEvent(event)) {
        noteTurn(session, generation)
        return event
      }
      const usage: UsageByModel | undefined = event.data.usage
      if (!usage?.byModel) return event
      const byModel = count(session, `${session.instanceId}:${generation ?? randomUUID()}`, usage)
      const otherModel = findOtherClaude(setups.get(session)?.setup.model ?? '', byModel)
      const priced: UsageByModel = { ...usage, byModel, ...(otherModel && { otherModel }) }
      if (event.type === 'done') return { ...event, data: { ...event.data, usage: priced } }
      return { ...event, data: { ...event.data, usage: priced } }
    },
    /** The app's own requests, which belong to no session. */
    countSmallJob({ agentKind, providerId, model, purpose: _, ...tokens }: UsedTokens): void {
      const at = new Date()
      const uses = priceUses([tokens], { agentKind, providerId, model, isSubscription: false, at }, { list, own })
      ledger.note(captureOwner(), { useId: randomUUID(), sessionId: null, agentKind, at, uses })
    },
  }
}

type Counted = Pick<UsageByModel, 'byModel' | 'isCostEstimate'>
