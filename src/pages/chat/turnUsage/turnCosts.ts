/*
 * Splits the amounts of a turn into charged and covered and adds up each side by currency, so
 * different currencies are never summed. Without perModelCost both lists are empty.
 */
import { groupBy } from '@marnu/maker-shared/groupBy'
import { addRegionalMoney, isCovered, type RegionalMoney, type TurnUsageDetails } from '@marnu/maker-shared/turnUsage'

interface TurnCosts {
  /** By currency. */
  readonly charged: readonly RegionalMoney[]
  /** What a subscription has covered. */
  readonly covered: readonly RegionalMoney[]
}

export function turnCosts({ perModelCost = [] }: Pick<TurnUsageDetails, 'perModelCost'>): TurnCosts {
  const add = (amounts: readonly RegionalMoney[]) =>
    [...groupBy(amounts, ({ currency }) => currency).values()].map(addRegionalMoney)
  const amounts = perModelCost.map(({ money }) => money)
  return { charged: add(amounts.filter((money) => !isCovered(money))), covered: add(amounts.filter(isCovered)) }
}
