import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { normalizeTurnUsageDetails, type TurnUsageDetails } from '@marnu/maker-shared/turnUsage'

/** A turn that failed before its answer leaves what it used with the message that began it. */
export function usageWithoutAnswer({ agentMeta }: SessionMessage): TurnUsageDetails | undefined {
  const usage = normalizeTurnUsageDetails(agentMeta?.turnUsageDetails)
  return usage?.totalTokens ? usage : undefined
}
