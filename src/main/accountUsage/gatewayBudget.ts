/*
 * Combines two gateway answers into one quota with a single window and a budget. The user info is
 * required, while the day's activity only adds what was spent today. The caller's `read` brings
 * the address, the key and its renewal.
 */
import type { KeyQuota } from '@marnu/maker-shared/channels'
import { type CatalogProvider, GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { recordOf } from '@marnu/maker-shared/records'

type Read = (path: string) => Promise<unknown>

const isAmount = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

/** What the gateway lets the account's key spend until its limit begins anew; null where it has none. */
export async function readGatewayBudget(provider: CatalogProvider, read: Read, now: Date): Promise<KeyQuota | null> {
  const day = now.toISOString().slice(0, 10)
  const [info, activity] = await Promise.all([
    read('/v2/user/info'),
    // Without it the rest still holds.
    read(`/user/daily/activity?start_date=${day}&end_date=${day}`).catch(() => undefined),
  ])
  const { spend, max_budget: limit, budget_reset_at: resetsAt } = recordOf(info)
  // Also keeps a limit of zero out of the division below.
  if (!isAmount(spend) || !isAmount(limit) || limit <= 0) return null
  // A missing or unreadable date becomes NaN, which fails `> 0` below and leaves the reset time
  // out.
  const resetsAtMs = typeof resetsAt === 'string' ? Date.parse(resetsAt) : Number.NaN
  // Spending 60 of 50 shows as 100 %, while the budget still reports 60.
  const usedPercent = Math.min(100, Math.max(0, (spend / limit) * 100))
  const { spend: spentToday } = recordOf(activity)
  const priced = Object.values(provider.models)
    .flat()
    .find(({ charged }) => charged)
  return {
    providerId: GATEWAY_PROVIDER_ID,
    usage: {
      windows: [{ id: 'key', usedPercent, ...(resetsAtMs > 0 && { resetsAtMs }) }],
      updatedAtMs: now.getTime(),
    },
    budget: {
      ...{ spent: spend, limit, currency: priced?.charged?.currency ?? 'USD' },
      ...(isAmount(spentToday) && { spentToday }),
    },
  }
}
