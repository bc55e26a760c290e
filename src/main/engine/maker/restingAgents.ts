import type { Clock } from '../../foundation/clock'
import { AGENT_REST_MS, MAX_RESTING_AGENTS } from '../limits'
import type { Session } from '../session/session'

/** Lets the agents go that nobody has used for the longest time, once there are many: each of them takes memory. */
export class RestingAgents {
  readonly #clock: Clock
  readonly #letGo: (session: Session) => void
  /** When something last happened in a session, the longest ago first. */
  readonly #lastUse = new Map<Session, number>()
  #cancelCheck: (() => void) | undefined

  constructor(clock: Clock, letGo: (session: Session) => void) {
    this.#clock = clock
    this.#letGo = letGo
  }

  noteUse(session: Session): void {
    this.#lastUse.delete(session)
    this.#lastUse.set(session, this.#clock.now())
    this.#checkLater()
  }

  forget(session: Session): void {
    this.#lastUse.delete(session)
  }

  #checkLater(): void {
    if (this.#lastUse.size <= MAX_RESTING_AGENTS) return
    this.#cancelCheck ??= this.#clock.setTimer(() => this.#check(), AGENT_REST_MS)
  }

  #check(): void {
    this.#cancelCheck = undefined
    const resting = [...this.#lastUse].filter(([session]) => session.isResting())
    const surplus = resting.slice(0, Math.max(0, resting.length - MAX_RESTING_AGENTS))
    const now = this.#clock.now()
    for (const [session, lastUse] of surplus) if (now - lastUse >= AGENT_REST_MS) this.#letGo(session)
    this.#checkLater()
  }

  dispose(): void {
    this.#cancelCheck?.()
    this.#lastUse.clear()
  }
}
