import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { UsageWindow } from '@marnu/maker-shared/subscriptionUsage'
import type { UsageReport } from '../../providers'

/** What holds for all models that have no limits of their own. */
const GENERAL = 'codex'

/** All limits of the account, as Codex answers when it is asked. */
export function parseCodexRateLimits(answer: unknown): UsageReport | null {
  if (!isRecord(answer)) return null
  const { rateLimits, rateLimitsByLimitId: byId } = answer
  const limits = isRecord(byId) && Object.keys(byId).length ? Object.values(byId) : [rateLimits]
  return { ...parseCodexLimits(limits), isComplete: true }
}

/** Codex leaves out what it doesn't know at the moment: that holds on. */
export const parseCodexLimits = (limits: readonly unknown[]): UsageReport => ({
  windows: limits.filter(isRecord).flatMap(({ limitId, limitName, primary, secondary }) => {
    const id = textOf(limitId) ?? GENERAL
    const name = id === GENERAL ? undefined : (textOf(limitName) ?? id)
    const scope = name && { models: name, isSeparate: true as const }
    return [
      toWindow(`${id}:primary`, primary).map((window) => ({ ...window, ...scope })),
      toWindow(`${id}:secondary`, secondary).map((window) => ({ ...window, ...scope })),
    ].flat()
  }),
  isComplete: false,
})

function toWindow(id: string, reported: unknown): UsageWindow[] {
  if (!isRecord(reported) || typeof reported.usedPercent !== 'number') return []
  const { usedPercent, windowDurationMins: minutes, resetsAt } = reported
  return [
    {
      id,
      usedPercent: Math.min(100, Math.max(0, usedPercent)),
      ...(typeof minutes === 'number' && minutes > 0 && { minutes }),
      ...(typeof resetsAt === 'number' && resetsAt > 0 && { resetsAtMs: resetsAt * 1000 }),
    },
  ]
}
