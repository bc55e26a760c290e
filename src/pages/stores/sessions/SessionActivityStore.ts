import {
  SESSION_PHASES,
  type SessionActivity,
  type SessionPhase,
  type UnseenEnd,
} from '@marnu/maker-shared/sessionActivity'
import type { bridgeOf, listenToSessions, SessionBridge, SessionComputer } from '../../host'
import { Store } from '../../ui/Store'
import type { Readable } from '../../ui/useStore'

/** What a list shows of the sessions; nothing of one that is idle and seen. */
export type SessionPhases = Readonly<Record<string, SessionPhase>>

type Told = Pick<SessionActivity, 'sessionId' | 'phase' | 'isAtWork'>
const atRest = (sessionId: string): Told => ({ sessionId, phase: 'idle', isAtWork: false })

export interface SessionActivityOptions {
  readonly bridgeOf: (sessionId: string) => Pick<ReturnType<typeof bridgeOf>, 'notificationClearSessionAttention'>
  readonly listenToSessions: typeof listenToSessions
  /** The user looks at this window, and at no other. */
  readonly hasFocus: () => boolean
  readonly onFocus: (look: () => void) => () => void
  readonly warn: (text: string, failure: unknown) => void
}

/** What all sessions do, as the computers tell it on which they live. */
export class SessionActivityStore extends Store<SessionPhases> {
  readonly #options: SessionActivityOptions
  /** With whether that is on this computer. */
  readonly #atWork = new Map<string, boolean>()

  constructor(options: SessionActivityOptions) {
    super({})
    this.#options = options
  }

  /** Follows them, and tells which of them were seen, until the answer is called. */
  start(viewed: Readable<readonly string[]>): () => void {
    const look = () => this.#see(viewed.getSnapshot())
    const stops = [
      this.#options.listenToSessions((bridge, computer) => this.#listen(bridge, computer)),
      this.#options.onFocus(look),
      viewed.subscribe(look),
      this.subscribe(look),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }

  /** In a turn, or beside one. */
  readonly isAtWork = (sessionId: string): boolean => this.#atWork.has(sessionId)

  /** Whether ending all agents of this computer now would cut something off. */
  readonly hasAgentsAtWork = (): boolean => [...this.#atWork.values()].includes(true)

  #listen({ agentIsland }: Pick<SessionBridge, 'agentIsland'>, { isHere, has, keepUp }: SessionComputer): () => void {
    const own = new Set<string>()
    let isStopped = false
    const take = (all: readonly Told[]) => {
      if (isStopped) return
      const told = all.filter(({ sessionId }) => has(sessionId))
      for (const { sessionId } of told) own.add(sessionId)
      this.#take(told, isHere)
    }
    const stop = agentIsland.onSessionSnapshots(take)
    const read = async () => {
      try {
        const told = await agentIsland.readSessionSnapshots()
        const busy = new Set(told.map(({ sessionId }) => sessionId))
        take([...told, ...[...own].filter((id) => !busy.has(id)).map(atRest)])
      } catch (failure) {
        this.#options.warn('what the sessions do is not known:', failure)
      }
    }
    const stopReading = keepUp(() => void read())
    return () => {
      stop()
      stopReading()
      isStopped = true
      this.#take([...own].map(atRest), isHere)
    }
  }

  #take(told: readonly Told[], isHere: boolean): void {
    const phases = new Map(Object.entries(this.getSnapshot()))
    for (const { sessionId, phase, isAtWork } of told) {
      if (isAtWork) this.#atWork.set(sessionId, isHere)
      else this.#atWork.delete(sessionId)
      // Another computer can have a newer version, with words of its own.
      const known = SESSION_PHASES.find((one) => one === phase)
      if (known) phases.set(sessionId, known)
      else phases.delete(sessionId)
    }
    this.replace(Object.fromEntries(phases))
  }

  /** What is in sight has been seen. A failure only once the user looks: this window may stand behind others. */
  #see(sessionIds: readonly string[]): void {
    const phases = this.getSnapshot()
    const isSeen = (end: SessionPhase | undefined): end is UnseenEnd =>
      end === 'completed' || (end === 'error' && this.#options.hasFocus())
    const seen = sessionIds.filter((sessionId) => isSeen(phases[sessionId]))
    if (!seen.length) return
    for (const sessionId of seen) {
      const kind = phases[sessionId] === 'error' ? 'explicit' : 'passive'
      const { notificationClearSessionAttention } = this.#options.bridgeOf(sessionId)
      // The mark is there again with the next start.
      notificationClearSessionAttention(sessionId, kind).catch((failure) =>
        this.#options.warn('a session was not marked as seen:', failure),
      )
    }
    this.replace(Object.fromEntries(Object.entries(phases).filter(([sessionId]) => !seen.includes(sessionId))))
  }
}
