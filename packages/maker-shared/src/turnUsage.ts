/*
 * Builds the usage record of a turn from unchecked values and keeps its costs as sums per model.
 * Counts that make no sense become 0, and optional fields without a value are left out. Costs are
 * checked one by one, then added up only where model, currency and subscription cover agree.
 * Stored records go through the same builder as new ones, so both obey the same rules.
 */
import { isRecord } from './records'

export type Currency = 'CNY' | 'USD'

/**
 * `estimateReasons` is left out when there are none, so readers need a default for it.
 */
export interface RegionalMoney {
  readonly amount: number
  readonly currency: Currency
  readonly approximate: boolean
  readonly kind: 'actual-cost' | 'value-estimate'
  readonly estimateReasons?: readonly string[]
}

/** What a turn used; it stands on the turn's last message as `turnUsageDetails`. */
export interface TurnUsageDetails {
  readonly inputTokens: number
  readonly outputTokens: number
  readonly cacheReadTokens: number
  readonly cacheCreateTokens: number
  readonly totalTokens: number
  /** The part of the prompt that came from the cache; null without a prompt. */
  readonly cacheHitRate: number | null
  readonly durationMs?: number
  readonly turnDurationMs?: number
  readonly model?: string
  readonly models?: readonly string[]
  readonly perModelCost?: readonly { readonly model: string; readonly money: RegionalMoney }[]
  /** The one that has answered in the place of the chosen one. */
  readonly otherModel?: string
  /** Models whose price nobody knows: the costs are without them. */
  readonly unpricedModels?: readonly string[]
}

/**
 * The keys are those of the result but the values are unknown: the builder checks them itself.
 */
export type TurnUsageInput = Readonly<Partial<Record<keyof TurnUsageDetails, unknown>>>

/** Null when nothing was used. */
export function buildTurnUsageDetails(given: TurnUsageInput): TurnUsageDetails | null {
  const inputTokens = count(given.inputTokens)
  const outputTokens = count(given.outputTokens)
  const cacheReadTokens = count(given.cacheReadTokens)
  const cacheCreateTokens = count(given.cacheCreateTokens)
  // The three parts are added, so `inputTokens` must not include the cached tokens already, or
  // they would count twice and lower the hit rate. With 25 new and 75 read from the cache the
  // prompt is 100 and the rate 0.75.
  const promptTokens = inputTokens + cacheReadTokens + cacheCreateTokens
  const totalTokens = promptTokens + outputTokens
  const durationMs = count(given.durationMs)
  const turnDurationMs = count(given.turnDurationMs)
  // The duration of the turn is enough to keep a record without tokens; `durationMs` alone is not.
  if (totalTokens <= 0 && !turnDurationMs) return null
  const model = modelName(given.model)
  const models = modelNames(given.models)
  const otherModel = modelName(given.otherModel)
  const unpricedModels = modelNames(given.unpricedModels)
  const perModelCost = sanitizePerModelCost(given.perModelCost)
  // Spreading 0 or undefined adds no key, so an unknown duration or an empty list is absent, while
  // the token counts are present even at 0.
  return {
    inputTokens,
    outputTokens,
    cacheReadTokens,
    cacheCreateTokens,
    totalTokens,
    cacheHitRate: promptTokens ? cacheReadTokens / promptTokens : null,
    ...(durationMs && { durationMs }),
    ...(turnDurationMs && { turnDurationMs }),
    ...(model && { model }),
    ...(models.length && { models }),
    ...(otherModel && { otherModel }),
    ...(perModelCost && { perModelCost }),
    ...(unpricedModels.length && { unpricedModels }),
  }
}

/**
 * The total and the hit rate are worked out again from the parts; stored values for them are
 * ignored.
 */
export function normalizeTurnUsageDetails(value: unknown): TurnUsageDetails | undefined {
  return isRecord(value) ? (buildTurnUsageDetails(value) ?? undefined) : undefined
}

const ESTIMATE_REASONS = ['fixed-fx', 'legacy-usd', 'subscription-value', 'reference-price', 'inferred-currency']

/**
 * Rejects the whole value when a required field is wrong, but merely drops reasons it doesn't
 * know. An amount of 0 is valid here.
 */
export function normalizeRegionalMoney(value: unknown): RegionalMoney | undefined {
  if (!isRecord(value)) return undefined
  const { amount, currency, approximate, kind, estimateReasons } = value
  if (typeof amount !== 'number' || !Number.isFinite(amount) || amount < 0) return undefined
  if ((currency !== 'CNY' && currency !== 'USD') || typeof approximate !== 'boolean') return undefined
  if (kind !== 'actual-cost' && kind !== 'value-estimate') return undefined
  const given = Array.isArray(estimateReasons) ? estimateReasons : []
  // Filtering the known list, not the given one, also removes duplicates and fixes the order.
  const reasons = ESTIMATE_REASONS.filter((reason) => given.includes(reason))
  return { amount, currency, approximate, kind, ...(reasons.length && { estimateReasons: reasons }) }
}

/** What a subscription has covered was not charged. */
export const isCovered = ({ estimateReasons = [] }: RegionalMoney): boolean =>
  estimateReasons.includes('subscription-value')

/** Only what has the same of this can be one sum. */
export const sumKey = (money: RegionalMoney): string => `${money.currency} ${isCovered(money)}`

/**
 * Throws on an empty list, as there would be no currency to give the sum. One approximate entry
 * makes the sum approximate.
 */
export function addRegionalMoney(entries: readonly RegionalMoney[]): RegionalMoney {
  const [first] = entries
  if (!first) throw new Error('cannot add an empty money list')
  if (entries.some(({ currency }) => currency !== first.currency)) {
    throw new Error('cannot add money with different currencies')
  }
  if (entries.some(({ amount }) => !Number.isFinite(amount) || amount < 0)) throw new Error('invalid amount of money')
  const reasons = [...new Set(entries.flatMap(({ estimateReasons = [] }) => estimateReasons))]
  return {
    amount: entries.reduce((sum, { amount }) => sum + amount, 0),
    currency: first.currency,
    approximate: entries.some(({ approximate }) => approximate),
    kind: entries.some(({ kind }) => kind === 'actual-cost') ? 'actual-cost' : 'value-estimate',
    ...(reasons.length && { estimateReasons: reasons }),
  }
}

function sanitizePerModelCost(value: unknown): TurnUsageDetails['perModelCost'] {
  if (!Array.isArray(value)) return undefined
  const sums = new Map<string, { readonly model: string; readonly money: RegionalMoney }>()
  for (const entry of value.filter(isRecord)) {
    const model = modelName(entry.model)
    // `costUsd` counts only when `money` is missing or invalid, so an entry that has both isn't
    // added twice.
    const money = normalizeRegionalMoney(entry.money) ?? legacyUsdMoney(entry.costUsd)
    // Entries without a model name or with an amount of 0 leave no row.
    if (!model || !money?.amount) continue
    // The key holds the currency, so the addition below can't throw for mixed ones. The kind isn't
    // part of it: an estimate and a real cost of one model may merge, and the sum then counts as
    // real.
    const key = [model, sumKey(money)].join('\n')
    const before = sums.get(key)
    // Setting a key again keeps its place in the map, so the rows stay in the order in which they
    // first appeared.
    sums.set(key, { model, money: before ? addRegionalMoney([before.money, money]) : money })
  }
  return sums.size ? [...sums.values()] : undefined
}

/**
 * A bare number says nothing of its origin, so it is marked as an approximate estimate in dollars.
 */
function legacyUsdMoney(amount: unknown): RegionalMoney | undefined {
  if (typeof amount !== 'number' || !Number.isFinite(amount) || amount <= 0) return undefined
  return { amount, currency: 'USD', approximate: true, kind: 'value-estimate', estimateReasons: ['legacy-usd'] }
}

function count(value: unknown): number {
  // Rounds to whole numbers, so 0.4 becomes 0 and counts as nothing.
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? Math.round(value) : 0
}

function modelNames(value: unknown): string[] {
  // Names are trimmed before the set compares them: 'a' and ' a ' are one model.
  return [...new Set(Array.isArray(value) ? value.flatMap((one) => modelName(one) ?? []) : [])]
}

function modelName(value: unknown): string | undefined {
  // A blank name becomes undefined, which lets callers test for a missing name in one way.
  return (typeof value === 'string' && value.trim()) || undefined
}
