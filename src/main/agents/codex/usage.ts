import type { TurnTokenUsage } from '@marnu/maker-shared/agentEvents'
import type { CodexTokenUsage } from './appServer/protocol'

/** Codex counts for a whole thread, and reports some sums twice. */
export class CodexUsage {
  #total: CodexTokenUsage | undefined

  /**
   * What has been used since the last report; nothing when that is nothing. The first report about a resumed thread only
   * repeats what was known, and is about the turn of that time.
   */
  since(total: CodexTokenUsage, last: CodexTokenUsage, isOfThisTurn: boolean): TurnTokenUsage | undefined {
    const before = this.#total
    this.#total = total
    if (!before) return isOfThisTurn ? toUsage((field) => last[field] ?? 0) : undefined
    return toUsage((field) => Math.max(0, (total[field] ?? 0) - (before[field] ?? 0)))
  }

  reset(): void {
    this.#total = undefined
  }
}

function toUsage(difference: (field: keyof CodexTokenUsage) => number): TurnTokenUsage | undefined {
  const cacheReadTokens = difference('cachedInputTokens')
  const cacheCreationTokens = difference('cacheWriteInputTokens')
  const inputTokens = Math.max(0, difference('inputTokens') - cacheReadTokens - cacheCreationTokens)
  const outputTokens = difference('outputTokens')
  if (!inputTokens && !outputTokens && !cacheReadTokens) return undefined
  return { inputTokens, outputTokens, cacheReadTokens, cacheCreationTokens }
}
