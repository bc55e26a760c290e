import { isDeepStrictEqual } from 'node:util'
import { MAX_AUTO_REVIEW_ACTION_TEXT_CHARS } from './shell'
import type { ReviewedAction } from './types'

const MAX_BLOCKED = 3

export interface BlockedAction {
  readonly actions: readonly ReviewedAction[]
  readonly reason: string | undefined
}

/** What was blocked since the user's last words, and since those before. Those may be what the user speaks of now. */
export class BlockedActions {
  #recorded: readonly BlockedAction[] = []
  #preceding: readonly BlockedAction[] = []
  #since: number | undefined

  get preceding(): readonly BlockedAction[] {
    return this.#preceding
  }

  /** The user said something at this time: a new window begins. */
  noteWordsOf(time: number): void {
    if (time === this.#since) return
    this.#since = time
    this.#preceding = this.#recorded
    this.#recorded = []
  }

  /** An agent that tries the very same again gets the same answer. */
  find(actions: readonly ReviewedAction[]): BlockedAction | undefined {
    return this.#recorded.find((blocked) => isDeepStrictEqual(blocked.actions, actions))
  }

  record(blocked: BlockedAction): void {
    const others = this.#recorded.filter(({ actions }) => !isDeepStrictEqual(actions, blocked.actions))
    let kept = [...others, blocked].slice(-MAX_BLOCKED)
    while (JSON.stringify(kept).length > MAX_AUTO_REVIEW_ACTION_TEXT_CHARS) kept = kept.slice(1)
    this.#recorded = kept
  }
}
