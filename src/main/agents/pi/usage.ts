import type { TurnTokenUsage } from '@marnu/maker-shared/agentEvents'
import type { PiUsage } from './protocol'

const countOf = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0)

/** What a request put into the context window. */
export const contextTokensOf = ({ input, cacheRead, cacheWrite }: PiUsage): number =>
  countOf(input) + countOf(cacheRead) + countOf(cacheWrite)

export function toTurnUsage({ input, output, cacheRead, cacheWrite, cost }: PiUsage): TurnTokenUsage {
  // Without a price pi reckons with nothing.
  const costUsd = countOf(cost?.total)
  return {
    inputTokens: countOf(input),
    outputTokens: countOf(output),
    cacheReadTokens: countOf(cacheRead),
    cacheCreationTokens: countOf(cacheWrite),
    ...(costUsd && { costUsd }),
  }
}
