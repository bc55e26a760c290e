import type { KeyQuota } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import type { UsageWindow } from '@marnu/maker-shared/subscriptionUsage'

const HOUR = 60
const DAY = 24 * HOUR
const WEEK = 7 * DAY

interface QuotaService {
  /** On the server that the key was entered for, whatever the path of its models. */
  readonly path: string
  /** Null when this key has no limits. */
  readonly read: (
    answer: unknown,
    now: Date,
  ) => (Omit<KeyQuota, 'providerId' | 'usage'> & { windows: UsageWindow[] }) | null
}

/** Who tells what is left for a key, by domain. */
export const QUOTA_SERVICES: Readonly<Record<string, QuotaService>> = {
  'openrouter.ai': { path: '/api/v1/key', read: readOpenRouter },
  'z.ai': { path: '/api/monitor/usage/quota/limit', read: readCodingPlan },
  'bigmodel.cn': { path: '/api/monitor/usage/quota/limit', read: readCodingPlan },
}

const isCount = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value >= 0

function readOpenRouter(answer: unknown, now: Date): ReturnType<QuotaService['read']> {
  const {
    limit,
    limit_remaining: left,
    limit_reset: cycle,
  } = isRecord(answer) && isRecord(answer.data) ? answer.data : {}
  if (!isCount(limit) || !limit || typeof left !== 'number') return null
  const spent = Math.min(limit, Math.max(0, limit - left))
  const window = { id: 'key', usedPercent: (spent / limit) * 100, ...cycleOf(cycle, now) }
  return { windows: [window], budget: { spent, limit, currency: 'USD' } }
}

/** Limits begin anew at midnight by UTC, those of a week on Monday. */
function cycleOf(cycle: unknown, now: Date): Pick<UsageWindow, 'minutes' | 'resetsAtMs'> {
  const [year, month, day] = [now.getUTCFullYear(), now.getUTCMonth(), now.getUTCDate()]
  if (cycle === 'daily') return { minutes: DAY, resetsAtMs: Date.UTC(year, month, day + 1) }
  if (cycle === 'weekly')
    return { minutes: WEEK, resetsAtMs: Date.UTC(year, month, day + 7 - ((now.getUTCDay() + 6) % 7)) }
  if (cycle !== 'monthly') return {}
  const resetsAtMs = Date.UTC(year, month + 1, 1)
  return { minutes: (resetsAtMs - Date.UTC(year, month, 1)) / 60_000, resetsAtMs }
}

/** The lengths of a window, as the coding plans of Z.ai number them. */
const UNITS: Readonly<Record<number, number>> = { 1: DAY, 3: HOUR, 6: WEEK }

function readCodingPlan(answer: unknown): ReturnType<QuotaService['read']> {
  const { limits } = isRecord(answer) && isRecord(answer.data) ? answer.data : {}
  // The others are about tools of the service, which no agent of ours uses.
  const ofModels = Array.isArray(limits) ? limits.filter((one) => isRecord(one) && one.type === 'TOKENS_LIMIT') : []
  const windows = ofModels.flatMap(({ percentage, unit, number, nextResetTime }, index): UsageWindow[] => {
    if (!isCount(percentage)) return []
    const minutes = (UNITS[unit] ?? 0) * (isCount(number) ? number : 0)
    const length = minutes > 0 && { minutes }
    const end = isCount(nextResetTime) && nextResetTime > 0 && { resetsAtMs: nextResetTime }
    return [{ id: `tokens:${minutes || index}`, usedPercent: Math.min(100, percentage), ...length, ...end }]
  })
  return windows.length ? { windows } : null
}
