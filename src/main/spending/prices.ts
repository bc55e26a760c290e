import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CostBasis, ModelPrice } from '@marnu/maker-shared/channels/spending'
import { readDeviceMember } from '@marnu/maker-shared/deviceMembers'
import { type ModelUse, mergeModels } from '@marnu/maker-shared/modelUse'
import type { RegionalMoney } from '@marnu/maker-shared/turnUsage'
import type { OwnPrices } from './ownPrices'
import type { PriceList } from './priceList'

/** With the price of its time. */
export interface PricedUse extends ModelUse {
  readonly model: string
  readonly providerId: string | null
  readonly basis?: CostBasis
}

export interface UsedWith {
  readonly agentKind: AgentKind
  readonly providerId: string | null
  /** The model of whatever doesn't name its own. */
  readonly model: string
  /** The agent's program has a login of its own. */
  readonly isSubscription: boolean
  /** The provider was asked to answer sooner, for more. */
  readonly isFast?: boolean
  readonly at: Date
}

const MILLION = 1_000_000

/** What models have done, with its price, one entry for each. */
export function priceUses(
  uses: readonly ModelUse[],
  { agentKind, providerId, model: usual, isSubscription, isFast = false, at }: UsedWith,
  { list, own }: { readonly list: PriceList; readonly own: OwnPrices },
): PricedUse[] {
  const priced = uses.filter(hasTokens).map(({ promptTokens, ...use }): PricedUse => {
    const target = list.identify(agentKind, providerId, use.model || usual)
    if (!('providerId' in target)) return { ...use, model: target.model, providerId: null }
    // The computer that has answered counts what it paid.
    if (readDeviceMember(target.providerId)) {
      const { costUsd: _, ...tokens } = use
      return { ...tokens, model: target.model, providerId: target.providerId }
    }
    const charged = list.findCharged(target, { promptTokens, isFast })
    if (charged) {
      const { paid } = charged
      const money: RegionalMoney = {
        ...{ amount: costOf(use, paid), currency: paid.currency },
        ...{ approximate: false, kind: 'actual-cost' },
      }
      return { ...use, model: target.model, providerId: target.providerId, basis: 'charged', money }
    }
    const reference = list.find(target, { at, promptTokens, isFast })
    const ownPrice = own.apply(target, reference)
    const price = ownPrice ?? reference
    const named = { ...use, model: target.model, providerId: target.providerId }
    // Claude Code knows what Anthropic charges, but not what others do who sell the same models.
    const isReportBetter = !ownPrice && (!reference || list.isAnthropic(target.providerId))
    const reported = isReportBetter ? use.costUsd : undefined
    if (!price && reported === undefined) return named
    const isCovered = isSubscription || list.isSubscription(target.providerId)
    const basis = isCovered ? 'subscription' : ownPrice ? 'own-price' : 'list-price'
    const currency = reported === undefined && price ? price.currency : 'USD'
    const amount = reported ?? (price ? costOf(use, price) : 0)
    return { ...named, basis, money: estimate(amount, currency, basis) }
  })
  return mergeModels(priced)
}

function hasTokens({ inputTokens, outputTokens, cacheReadTokens, cacheCreateTokens }: ModelUse): boolean {
  return inputTokens + outputTokens + cacheReadTokens + cacheCreateTokens > 0
}

function costOf(use: ModelUse, { input, output, cacheRead = input, cacheCreate = input }: ModelPrice): number {
  const { inputTokens, outputTokens, cacheReadTokens, cacheCreateTokens } = use
  const cost =
    inputTokens * input + outputTokens * output + cacheReadTokens * cacheRead + cacheCreateTokens * cacheCreate
  return cost / MILLION
}

/** The bill comes from the provider: whatever is reckoned here is near it at best. */
function estimate(amount: number, currency: ModelPrice['currency'], basis: CostBasis): RegionalMoney {
  const estimateReasons = basis === 'subscription' ? ['subscription-value', 'reference-price'] : ['reference-price']
  return { amount, currency, approximate: true, kind: 'value-estimate', estimateReasons }
}
