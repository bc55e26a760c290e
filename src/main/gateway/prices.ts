/*
 * Turns the per-token costs of a gateway's models into prices per million tokens and settles in
 * which currency an account pays. The currency is first sought in the whole list; the caller then
 * hands it back in as `usual`, the fallback for models that name none, both when a price is built
 * and when the quotable models are counted. No state is kept here: each function works from its
 * arguments, and a price that can't be given is undefined instead of an error.
 */
import type { ChargedPrice, FastBand } from '@marnu/maker-shared/modelCatalog'
import type { Logger } from '../foundation/types'
import type { GatewayModel } from './modelList'

type Currency = ChargedPrice['currency']

const MILLION = 1_000_000
/** Without what a product of binary fractions adds at its end. */
const perMillion = (cost: number) => Number((cost * MILLION).toPrecision(12))

/** The one money in which the account pays; null where its list doesn't say it, or names several. */
export function resolveGatewayAccountCurrency(
  models: readonly GatewayModel[],
  log: Pick<Logger, 'warn'>,
): Currency | null {
  // A model without a currency adds an empty array and so vanishes: USD, none, USD leaves one
  // entry and gives USD, while USD and CNY leave two and give null.
  const declared = new Set(models.flatMap(({ currency }) => currency ?? []))
  const [currency, ...others] = declared
  // An empty list has nothing to declare, so it answers null without a warning.
  if (!models.length) return null
  if (currency && !others.length) return currency
  log.warn(
    currency
      ? 'pelim gateway models returned mixed currencies; account quota currency unavailable'
      : `pelim gateway models declared no currency (${models.length} models); keeping last known ledger currency instead of guessing by region`,
  )
  return null
}

const isPriced = ({ inputCostPerToken, outputCostPerToken }: GatewayModel) =>
  inputCostPerToken !== undefined && outputCostPerToken !== undefined

/** What the account pays for a model. `usual` is the money of a model that names none. */
export function chargedPrice(model: GatewayModel, usual: Currency | null): ChargedPrice | undefined {
  const { inputCostPerToken: input, outputCostPerToken: output, currency = usual } = model
  // A cost of 0 is a price and passes. A model with an input cost but no output cost gets no price
  // at all, not half of one.
  if (input === undefined || output === undefined || !currency) return undefined
  const { cacheReadInputTokenCost: cacheRead, cacheCreationInputTokenCost: cacheCreate, costDiscount = 0 } = model
  const fastBands = gatewayPriorityInputTokenPriceBands(model)
  // Optional parts are left out instead of being set to undefined. A cache cost of 0 stays, but a
  // discount counts only above 0 and up to 1. An input cost of 0.000003 a token becomes 3.
  return {
    currency,
    input: perMillion(input),
    output: perMillion(output),
    ...(cacheRead !== undefined && { cacheRead: perMillion(cacheRead) }),
    ...(cacheCreate !== undefined && { cacheCreate: perMillion(cacheCreate) }),
    ...(costDiscount > 0 && costDiscount <= 1 && { discount: costDiscount }),
    ...(fastBands.length && { fastBands }),
  }
}

function gatewayPriorityInputTokenPriceBands(model: GatewayModel): readonly FastBand[] {
  const band = (minInputTokens: number, input?: number, output?: number, cacheRead?: number): FastBand[] => {
    // The pair is wrapped once more because flatMap takes one level away; what remains are name
    // and price pairs for `Object.fromEntries`.
    const given = Object.entries({ input, output, cacheRead }).flatMap(([name, cost]) =>
      cost === undefined ? [] : [[name, perMillion(cost)]],
    )
    // A band without a single price disappears, so a model with none yields an empty list and
    // `chargedPrice` omits `fastBands`.
    return given.length ? [{ minInputTokens, ...Object.fromEntries(given) }] : []
  }
  // The bands stand in ascending order, each from the first whole count above its limit: 200,000
  // input tokens are still below the first band, 200,001 are in it.
  return [
    ...band(
      200_001,
      model.inputCostPerTokenAbove200kTokensPriority,
      model.outputCostPerTokenAbove200kTokensPriority,
      model.cacheReadInputTokenCostAbove200kTokensPriority,
    ),
    ...band(
      272_001,
      model.inputCostPerTokenAbove272kTokensPriority,
      model.outputCostPerTokenAbove272kTokensPriority,
      model.cacheReadInputTokenCostAbove272kTokensPriority,
    ),
  ]
}

/** Says it when models have a price that can't be shown in any money. */
export function warnOfMissingPrices(
  models: readonly GatewayModel[],
  usual: Currency | null,
  log: Pick<Logger, 'warn'>,
): void {
  const priced = models.filter(isPriced)
  // Models without both costs are already gone, so the two counts can differ only by models for
  // which no currency is known.
  const quoted = priced.filter((model) => chargedPrice(model, usual))
  if (quoted.length === priced.length) return
  log.warn(
    `pelim gateway pricing quotes cover ${quoted.length}/${priced.length} priced models (${models.length} total)`,
  )
}
