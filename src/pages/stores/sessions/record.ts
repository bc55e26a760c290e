import type { InputQueueProjection, WrittenInput } from '@marnu/maker-shared/inputQueue'
import { emptySession } from './emptySession'
import type { StreamedText } from './streamedText'
import type { SessionState } from './types'

/** A session's state together with what its changes need and no view sees. Replaced as a whole, like the state. */
export interface SessionRecord {
  readonly state: SessionState
  /** Messages are kept in step. Without it only the turn, the queue and open questions are. */
  readonly isFollowed: boolean
  /** The messages are those that were last seen of another computer, which hasn't answered yet. */
  readonly isSeenOnly: boolean
  /** What the events say of the turn; the state adds inputs that are on their way to one. */
  readonly turn: TurnMark
  /** Turns that have ended while the page listened: an answer from before such an end knows nothing of it. */
  readonly endedTurns: number
  /** How often the host has said something of its questions, for the same reason. */
  readonly questionPushes: number
  /** The texts of this turn, by client id. */
  readonly texts: ReadonlyMap<string, StreamedText>
  readonly projection: InputQueueProjection | null
  /** Inputs of this page that the host's queue has not shown yet. */
  readonly sends: readonly PendingSend[]
  /** The input that left the queue last, until its row arrives. */
  readonly underway: WrittenInput | null
}

interface TurnMark {
  readonly isRunning: boolean
  readonly startedAtMs: number | null
}

export interface PendingSend {
  readonly input: WrittenInput
  /** Others go first, so it belongs into the queue and not into the conversation. */
  readonly isWaiting: boolean
  readonly isAccepted: boolean
}

export type Change = (record: SessionRecord) => SessionRecord

export function emptyRecord(sessionId: string): SessionRecord {
  return {
    state: emptySession(sessionId),
    isFollowed: false,
    isSeenOnly: false,
    turn: { isRunning: false, startedAtMs: null },
    endedTurns: 0,
    questionPushes: 0,
    texts: new Map(),
    projection: null,
    sends: [],
    underway: null,
  }
}

/** Whether a change would change nothing. */
export function isIn<T extends object>(state: T, change: Partial<T>): boolean {
  return (Object.keys(change) as (keyof T)[]).every((key) => Object.is(state[key], change[key]))
}

export function withState(record: SessionRecord, patch: Partial<SessionState>): SessionRecord {
  return { ...record, state: { ...record.state, ...patch } }
}
