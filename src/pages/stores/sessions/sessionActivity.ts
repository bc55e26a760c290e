import { Store } from '../../ui/Store'
import { onOwnerChange } from '../appSession'
import { ownerPreference } from '../ownerPreference'
import type { SessionState } from './types'

/** What a list shows of a session; nothing when it is idle and seen. */
export type SessionPhase = AtWork | UnseenEnd | 'background'
/** "waiting": it goes on by itself, once a limit has ended, say. */
type AtWork = 'needs-interaction' | 'running' | 'waiting'
type UnseenEnd = 'error' | 'completed'

/** It waits for an answer, has failed or is done, and nobody has seen it. */
export const wantsUser = (phase: SessionPhase | undefined): boolean =>
  phase === 'needs-interaction' || phase === 'error' || phase === 'completed'

export type SessionPhases = Readonly<Record<string, SessionPhase>>

const MAX_UNSEEN = 500

const unseenOfOwner = ownerPreference<Readonly<Record<string, UnseenEnd>>>('sessions.unseen', parseUnseen)

/** Which sessions are at work, and which came to an end that nobody has seen. The ends outlive the page. */
class SessionActivity extends Store<SessionPhases> {
  #unseen = unseenOfOwner()
  #stopFollowing: (() => void) | undefined
  readonly #unseenListeners = new Set<() => void>()

  constructor() {
    super({})
    this.#followUnseen()
    onOwnerChange(() => {
      this.#unseen = unseenOfOwner()
      this.#background = {}
      this.#live = {}
      this.#atWork.clear()
      this.#followUnseen()
    })
  }

  #followUnseen(): void {
    this.#stopFollowing?.()
    this.#stopFollowing = this.#unseen.subscribe(() => {
      this.#merge(this.#live)
      for (const listener of this.#unseenListeners) listener()
    })
    this.#merge(this.#live)
  }

  #live: Readonly<Record<string, AtWork>> = {}
  /** Where something goes on beside the turns. It hides nothing that the user should see. */
  #background: Readonly<Record<string, 'background'>> = {}

  /** Not by phase: a turn that was cut off can wait for the user, too, but has no agent any more. */
  readonly #atWork = new Set<string>()

  /** Whether ending all agents now would cut something off. */
  readonly hasAgentsAtWork = (): boolean => this.#atWork.size > 0

  /** What works on another computer isn't cut off here. */
  readonly follow = (state: SessionState, isViewed: boolean, isHere = true): void => {
    const { sessionId, status, interactions, error, hasEndedQuietly } = state
    const hasTasks = Object.keys(state.tasks).length > 0
    if (isHere && (status.isRunning || interactions.length || hasTasks)) this.#atWork.add(sessionId)
    else this.#atWork.delete(sessionId)
    this.#noteBackground(sessionId, hasTasks)
    const phase = interactions.length ? 'needs-interaction' : status.isRunning ? 'running' : phaseOf(state)
    const isSame = phase === this.#live[sessionId]
    // The reason of an end can come after it.
    const isToldLater = isSame && error !== null && this.#unseen.getSnapshot()[sessionId] === 'completed'
    if (isSame && !isToldLater) return
    const { [sessionId]: _, ...others } = this.#live
    this.#merge(phase ? { ...others, [sessionId]: phase } : others)
    // Until it has ended, nobody knows whether it takes the place of the end before it.
    if (phase || (hasEndedQuietly && !error)) return
    this.#note(sessionId, isViewed ? undefined : error ? 'error' : 'completed')
  }

  /** Somebody looks at the session. */
  readonly see = (sessionId: string): void => this.#note(sessionId, undefined)

  /** Takes back what another window notes: it can't know that somebody looks at the session in this one. */
  readonly keepSeen = (isViewed: (sessionId: string) => boolean): void => {
    this.#unseenListeners.add(() => {
      const seen = Object.keys(this.#unseen.getSnapshot()).find(isViewed)
      if (seen !== undefined) this.see(seen)
    })
  }

  /** It came to an end that no page was there to see. That it was a bad one says more. */
  readonly miss = (sessionId: string, end: UnseenEnd): void => {
    if (end === 'error' || !this.#unseen.getSnapshot()[sessionId]) this.#note(sessionId, end)
  }

  #noteBackground(sessionId: string, isWorking: boolean): void {
    const { [sessionId]: known, ...others } = this.#background
    if (isWorking === (known !== undefined)) return
    this.#background = isWorking ? { ...others, [sessionId]: 'background' } : others
    this.#merge(this.#live)
  }

  #note(sessionId: string, end: UnseenEnd | undefined): void {
    const { [sessionId]: known, ...others } = this.#unseen.getSnapshot()
    if (known === end) return
    const entries = Object.entries(others).slice(-MAX_UNSEEN + 1)
    this.#unseen.set(Object.fromEntries(end ? [...entries, [sessionId, end]] : entries))
  }

  #merge(live: Readonly<Record<string, AtWork>>): void {
    this.#live = live
    this.replace({ ...this.#background, ...this.#unseen.getSnapshot(), ...live })
  }
}

/** An interrupted turn that can go on has not ended: either the user decides, or it waits for its time. */
const phaseOf = ({ continuation, queuePaused }: SessionState): AtWork | undefined =>
  continuation ? (queuePaused ? 'needs-interaction' : 'waiting') : undefined

export const sessionActivity = new SessionActivity()

function parseUnseen(stored: unknown): Readonly<Record<string, UnseenEnd>> {
  if (typeof stored !== 'object' || stored === null) return {}
  return Object.fromEntries(Object.entries(stored).filter(([, end]) => end === 'error' || end === 'completed'))
}
