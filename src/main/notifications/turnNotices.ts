import type { Clock } from '../foundation/clock'
import type { OwnerWork } from '../foundation/ownerWork'
import type { NoticeKind } from './toast'

export interface Notice {
  readonly kind: NoticeKind
  readonly owner: OwnerWork
  /** Whether it still holds when its time has come. */
  readonly isNews: () => boolean
}

/** A question may be answered by a rule, and the next message of the queue may begin, before anybody has to know. */
export const GATHERING_MS = 1000
/** Sessions that end one after another share a notification. */
const SPACING_MS = 5000

/** Gathers what sessions have to tell, so that many of them make one notification. */
export class Notices {
  readonly #due = new Map<string, Notice>()
  readonly #clock: Clock
  readonly #tell: (notices: ReadonlyMap<string, Notice>) => void
  #cancelTimer: (() => void) | undefined
  #toldAt = Number.NEGATIVE_INFINITY

  constructor(clock: Clock, tell: (notices: ReadonlyMap<string, Notice>) => void) {
    this.#clock = clock
    this.#tell = tell
  }

  /** The latest word of a session stands for all before it. */
  add(sessionId: string, notice: Notice): void {
    this.#due.set(sessionId, notice)
    const wait = Math.max(GATHERING_MS, this.#toldAt + SPACING_MS - this.#clock.now())
    this.#cancelTimer ??= this.#clock.setTimer(() => this.#flush(), wait)
  }

  dispose(): void {
    this.#cancelTimer?.()
    this.#due.clear()
  }

  #flush(): void {
    this.#cancelTimer = undefined
    const news = new Map([...this.#due].filter(([, { owner, isNews }]) => owner.isCurrent() && isNews()))
    this.#due.clear()
    if (!news.size) return
    this.#toldAt = this.#clock.now()
    this.#tell(news)
  }
}
