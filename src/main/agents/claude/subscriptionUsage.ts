import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { UsageWindow } from '@marnu/maker-shared/subscriptionUsage'
import type { UsageReport } from '../../providers'
import type { ClaudeMessage, ClaudeQuery, ClaudeRateLimit } from './protocol'

const WEEK = 7 * 24 * 60

/** The windows that Claude Code names. Whatever else it may name counts for nothing that we could say. */
const WINDOWS: Readonly<Record<string, Pick<UsageWindow, 'minutes' | 'models'>>> = {
  five_hour: { minutes: 300 },
  seven_day: { minutes: WEEK },
  seven_day_opus: { minutes: WEEK, models: 'Opus' },
  seven_day_sonnet: { minutes: WEEK, models: 'Sonnet' },
}

/** What came with an answer of the model: about one window, and not always with a number. */
export function parseClaudeSdkRateLimitInfo({
  status,
  rateLimitType: id = '',
  utilization,
  resetsAt = 0,
}: ClaudeRateLimit): UsageReport {
  const window = WINDOWS[id]
  const isRejected = status === 'rejected'
  if (!window || (!isRejected && !Number.isFinite(utilization))) return { windows: [], isComplete: false }
  const used = isRejected ? 100 : Number(utilization) * (Number(utilization) <= 1 ? 100 : 1)
  const seconds = resetsAt > 1e12 ? resetsAt / 1000 : resetsAt
  const end = seconds > 0 && { resetsAtMs: Math.floor(seconds) * 1000 }
  return { windows: [{ id, ...window, usedPercent: clamp(used), ...end }], isComplete: false }
}

/** All windows at once; null when the login has none, such as one that is billed by use. */
export async function readClaudeUsage(query: ClaudeQuery): Promise<UsageReport | null> {
  const answer = await query.usage_EXPERIMENTAL_MAY_CHANGE_DO_NOT_RELY_ON_THIS_API_YET?.({ skipBehaviors: true })
  return parseClaudeUsage(answer)
}

export function parseClaudeUsage(answer: unknown): UsageReport | null {
  const limits = isRecord(answer) && isRecord(answer.rate_limits) ? answer.rate_limits : undefined
  if (!limits) return null
  const named = Object.entries(WINDOWS).flatMap(([id, window]) => toWindow(id, window, limits[id]))
  const scoped = Array.isArray(limits.model_scoped) ? limits.model_scoped.filter(isRecord) : []
  const others = scoped.flatMap((one) => {
    const models = textOf(one.display_name)
    const isNamed = named.some((window) => window.models === models)
    return models && !isNamed ? toWindow(`model:${models}`, { minutes: WEEK, models }, one) : []
  })
  return { windows: [...named, ...others], isComplete: true }
}

function toWindow(id: string, window: Pick<UsageWindow, 'minutes' | 'models'>, reported: unknown): UsageWindow[] {
  if (!isRecord(reported) || typeof reported.utilization !== 'number') return []
  const resetsAtMs = Date.parse(String(reported.resets_at))
  return [{ id, ...window, usedPercent: clamp(reported.utilization), ...(resetsAtMs > 0 && { resetsAtMs }) }]
}

const clamp = (percent: number) => Math.min(100, Math.max(0, percent))

export interface SubscriptionWatch {
  readonly noteUsage: (report: UsageReport) => void
  readonly onRefused: () => void
  readonly onAccepted: () => void
}

/** A process says only now and then how much is used; it is asked at most so often. */
const ASK_EVERY_MS = 5 * 60_000

/** Follows what conversations on the user's own login tell of it. */
export function watchSubscription({ noteUsage, onRefused, onAccepted }: SubscriptionWatch) {
  let lastAskedAt = 0
  return (message: ClaudeMessage, query: ClaudeQuery): void => {
    if (message.rate_limit_info) noteUsage(parseClaudeSdkRateLimitInfo(message.rate_limit_info))
    if (message.type === 'assistant' && message.error === 'authentication_failed') onRefused()
    if (message.type !== 'result' || message.is_error) return
    onAccepted()
    if (Date.now() - lastAskedAt < ASK_EVERY_MS) return
    lastAskedAt = Date.now()
    readClaudeUsage(query).then(
      (report) => report && noteUsage(report),
      // The next turn asks again.
      () => undefined,
    )
  }
}
