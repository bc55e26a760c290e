import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { spendingChannels } from '@marnu/maker-shared/channels'
import { errorText } from '../foundation/errorCode'
import type { OwnerWork } from '../foundation/ownerWork'
import type { Logger } from '../foundation/types'
import { repeatAfterLoss } from '../localDb'
import type { PricedUse } from './prices'
import { dayOf } from './spendingDays'

export interface Used {
  /** The same for the same turn, however often it is told. */
  readonly useId: string
  /** Its turn still runs. This counts if the app never hears of the end. */
  readonly isSoFar?: boolean
  readonly sessionId: string | null
  readonly agentKind: AgentKind
  /** The other device, or the guest, whose request it was. */
  readonly usedFor?: string
  readonly at: Date
  readonly uses: readonly PricedUse[]
}

interface Unwritten extends Used {
  readonly owner: OwnerWork
}

/** What waits for a disk that takes nothing. */
const MAX_UNWRITTEN = 1000

/** Writes down what was used. Nobody waits for it. */
export class Ledger {
  readonly #log: Logger
  #unwritten: Unwritten[] = []

  constructor(log: Logger) {
    this.#log = log
  }

  note(owner: OwnerWork, used: Used): void {
    const waiting = this.#unwritten
    this.#unwritten = []
    for (const one of used.uses.length ? [...waiting, { ...used, owner }] : waiting) void this.#write(one)
  }

  async #write(used: Unwritten): Promise<void> {
    if (!used.owner.isCurrent()) return
    try {
      await this.#insert(used)
    } catch (error) {
      // It goes with whatever is used next.
      this.#unwritten = [...this.#unwritten, used].slice(-MAX_UNWRITTEN)
      this.#log.warn('what was used could not be written down yet', { error: errorText(error) })
    }
  }

  async #insert({ owner, useId, isSoFar = false, sessionId, agentKind, usedFor, at, uses }: Unwritten): Promise<void> {
    const common = { day: dayOf(at), usedAt: at.getTime(), sessionId, agentKind, usedFor: usedFor ?? null }
    const rows = uses.map(({ providerId, model, money, basis, ...use }) => ({
      ...common,
      providerId,
      model,
      inputTokens: use.inputTokens,
      outputTokens: use.outputTokens,
      cacheReadTokens: use.cacheReadTokens,
      cacheCreateTokens: use.cacheCreateTokens,
      costAmount: money?.amount ?? null,
      costCurrency: money?.currency ?? null,
      costBasis: basis ?? null,
    }))
    await repeatAfterLoss(() => owner.db.tx('spending.note', { useId, isSoFar, rows }))
    if (!isSoFar) owner.push(spendingChannels.spending.onChanged, { sessionId })
  }
}
