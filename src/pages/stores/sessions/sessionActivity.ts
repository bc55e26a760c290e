import { LocalPreference } from '../LocalPreference'
import { Store } from '../Store'
import type { SessionState } from './types'

/** What a list shows of a session; nothing when it is idle and seen. */
export type SessionPhase = 'needs-interaction' | 'running' | UnseenEnd
type UnseenEnd = 'error' | 'completed'

export type SessionPhases = Readonly<Record<string, SessionPhase>>

const MAX_UNSEEN = 500

/** Which sessions are at work, and which came to an end that nobody has seen. The ends outlive the page. */
export class SessionActivity extends Store<SessionPhases> {
  readonly #unseen = new LocalPreference<Readonly<Record<string, UnseenEnd>>>('marnu.sessions.unseen', parseUnseen)

  constructor() {
    super({})
    this.replace(this.#unseen.getSnapshot())
    this.#unseen.subscribe(() => this.#merge(this.#live))
  }

  #live: SessionPhases = {}

  readonly follow = ({ sessionId, status, interactions, error }: SessionState, isViewed: boolean): void => {
    const before = this.#live[sessionId]
    const phase = interactions.length ? 'needs-interaction' : status.isRunning ? 'running' : error ? 'error' : undefined
    if (phase === before) return
    const { [sessionId]: _, ...others } = this.#live
    const wasAtWork = before === 'running' || before === 'needs-interaction'
    const isAtWork = phase === 'running' || phase === 'needs-interaction'
    this.#merge(phase ? { ...others, [sessionId]: phase } : others)
    if (isAtWork || isViewed) this.#note(sessionId, undefined)
    else if (wasAtWork) this.#note(sessionId, phase ?? 'completed')
  }

  /** Somebody looks at the session. */
  readonly see = (sessionId: string): void => this.#note(sessionId, undefined)

  #note(sessionId: string, end: UnseenEnd | undefined): void {
    const { [sessionId]: known, ...others } = this.#unseen.getSnapshot()
    if (known === end) return
    const entries = Object.entries(others).slice(-MAX_UNSEEN + 1)
    this.#unseen.set(Object.fromEntries(end ? [...entries, [sessionId, end]] : entries))
  }

  #merge(live: SessionPhases): void {
    this.#live = live
    this.replace({ ...this.#unseen.getSnapshot(), ...live })
  }
}

export const sessionActivity = new SessionActivity()

function parseUnseen(stored: unknown): Readonly<Record<string, UnseenEnd>> {
  if (typeof stored !== 'object' || stored === null) return {}
  return Object.fromEntries(Object.entries(stored).filter(([, end]) => end === 'error' || end === 'completed'))
}
