import { findRepository } from '@marnu/host-files/places'
import type { Emit } from '../../shared/emit'
import { composeTurnDiff } from './composeTurnDiff'

/** What Codex says that a turn has changed. It counts for each of its own turns anew, and for each subagent by itself. */
export class HeldDiffs {
  readonly #workingDir: string
  readonly #emit: Emit
  /** By the turns of Codex that began within the one that runs. */
  readonly #diffs = new Map<string, string>()

  constructor(workingDir: string, emit: Emit) {
    this.#workingDir = workingDir
    this.#emit = emit
  }

  beginTurn(id: string): void {
    this.#diffs.set(id, '')
  }

  /** The whole diff of that turn so far. */
  note({ turnId, diff }: Readonly<Record<string, unknown>>): void {
    if (typeof turnId === 'string' && typeof diff === 'string' && this.#diffs.has(turnId)) this.#diffs.set(turnId, diff)
  }

  /** The turn is over. What its subagents go on to change belongs to none. */
  tell(): void {
    const [turnId] = this.#diffs.keys()
    const { diff, complete: isComplete } = composeTurnDiff([...this.#diffs.values()])
    this.#diffs.clear()
    if (!turnId || !diff) return
    // Codex names files as git does, where there is a repository.
    const cwd = findRepository(this.#workingDir) ?? this.#workingDir
    this.#emit('turn_diff', { turnId, diff, cwd, isComplete })
  }
}
