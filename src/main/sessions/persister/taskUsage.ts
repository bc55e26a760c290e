/*
 * Adds up the tokens a task used over all its models and turns them, with its duration, into
 * metadata for the call that started it.
 */
import type { AgentMeta } from '@marnu/maker-shared/agentEvents'
import type { TokenCounts } from '@marnu/maker-shared/channels'
import { modelsOfTurn } from '@marnu/maker-shared/modelUse'
import type { ObservedTask } from '@marnu/maker-shared/subagents'
import { buildTurnUsageDetails } from '@marnu/maker-shared/turnUsage'

/** What the call of a subagent keeps of all that it took. */
export function usageOfTask({ usage, usedInAll }: ObservedTask): AgentMeta {
  const { byModel = [] } = usedInAll ?? {}
  // Entries of 100 and 40 input tokens give 140; without any entries each sum is 0.
  const sum = (tokens: keyof TokenCounts) => byModel.reduce((total, use) => total + use[tokens], 0)
  const tokens: TokenCounts = {
    inputTokens: sum('inputTokens'),
    outputTokens: sum('outputTokens'),
    cacheReadTokens: sum('cacheReadTokens'),
    cacheCreateTokens: sum('cacheCreateTokens'),
  }
  const models = modelsOfTurn({ ...tokens, byModel })
  const agentTaskUsage = buildTurnUsageDetails({ ...tokens, ...models, turnDurationMs: usage?.durationMs })
  // Without details the key is left out, so spreading the result into a patch adds nothing.
  return agentTaskUsage ? { agentTaskUsage } : {}
}
