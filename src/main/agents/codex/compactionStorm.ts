import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'

const MAX_INEFFECTIVE = 3

/** Notices when Codex sums up after every single request: what no summary can shrink fills the context by itself. */
export class CompactionWatch {
  readonly #now: () => number
  #requests = 0
  #isCompacting = false
  /** What the last summary has left of the context. */
  #contextTokens = 0
  #ineffective = 0
  #firstAt: number | undefined

  constructor(now: () => number) {
    this.#now = now
  }

  beginTurn(): void {
    this.#requests = 0
    this.#isCompacting = false
    this.#ineffective = 0
    this.#firstAt = undefined
  }

  noteRequest(contextTokens: number): void {
    if (this.#isCompacting) this.#contextTokens = contextTokens
    else this.#requests++
  }

  noteStart(): undefined {
    this.#isCompacting = true
  }

  /** The error that the turn should end with, if it gets nowhere. */
  noteEnd(): AgentErrorData | undefined {
    const now = this.#now()
    const isIneffective = this.#firstAt !== undefined && this.#requests <= 1
    this.#isCompacting = false
    this.#requests = 0
    if (!isIneffective) {
      this.#firstAt = now
      this.#ineffective = 0
    } else if (++this.#ineffective >= MAX_INEFFECTIVE) {
      return stormError(this.#ineffective, now - (this.#firstAt ?? now), this.#contextTokens)
    }
    return undefined
  }
}

const stormError = (count: number, elapsedMs: number, contextTokens: number): AgentErrorData => ({
  reason: 'compaction_storm',
  message: [
    `Codex kept compacting the context without making progress — ${count} compactions over ${Math.round(elapsedMs / 1000)}s, each leaving about ${contextTokens} input tokens behind, so compaction cannot recover this turn. It was interrupted automatically to stop the loop.`,
    'The bulk of the context is the system prompt and tool definitions, which compaction cannot shrink. Start a new task to continue.',
  ].join('\n'),
})
