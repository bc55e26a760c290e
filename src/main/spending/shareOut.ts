import type { TokenCounts } from '@marnu/maker-shared/channels/spending'
import { groupBy } from '@marnu/maker-shared/groupBy'
import { type ModelUse, promptStep } from '@marnu/maker-shared/modelUse'
import type { ServedRequest } from '../providers'

const FIELDS = ['inputTokens', 'outputTokens', 'cacheReadTokens', 'cacheCreateTokens'] as const

export interface Share {
  /** Null when nobody knows. */
  readonly providerId: string | null
  readonly use: ModelUse
}

/**
 * What an agent has counted for a model, by who has served it. The agent's figures stay whole, so that nothing counts twice;
 * the requests only tell which part of them is whose.
 */
export function shareOut(use: ModelUse, requests: readonly ServedRequest[]): readonly Share[] {
  const alike = requests.filter((request) => use.promptTokens && isAsLong(request, use.promptTokens))
  const counted = alike.length ? alike : requests
  const byProvider = [...groupBy(counted, ({ providerId }) => providerId)]
  if (byProvider.length < 2) return byProvider.map(([providerId]) => ({ providerId, use }))
  // What the agent makes of its own list of prices is about one provider.
  const { costUsd: _, ...shared } = use
  const left: Record<keyof TokenCounts, number> = { ...use }
  return byProvider.map(([providerId, own], index) => {
    const isLast = index === byProvider.length - 1
    const part = Object.fromEntries(
      FIELDS.map((field) => {
        const share = Math.round((use[field] * sumOf(own, field)) / (sumOf(counted, field) || 1))
        const tokens = isLast ? left[field] : Math.min(left[field], share)
        left[field] -= tokens
        return [field, tokens]
      }),
    )
    return { providerId, use: { ...shared, ...part } }
  })
}

const sumOf = (requests: readonly TokenCounts[], field: keyof TokenCounts) =>
  requests.reduce((sum, request) => sum + request[field], 0)

const isAsLong = ({ inputTokens, cacheReadTokens, cacheCreateTokens }: TokenCounts, promptTokens: number) =>
  promptStep(inputTokens + cacheReadTokens + cacheCreateTokens) === promptStep(promptTokens)
