import type { AgentKind } from '../agentKinds'
import type { VoiceFailure } from './recognition'

/** Words that somebody has said, on their way to where they are written. */
export interface VoiceInputSegment {
  /** The live draft of a run keeps its id, and each replaces the one before. */
  readonly id: string
  readonly source: 'mic'
  readonly status: 'draft' | 'submitted'
  readonly text: string
  readonly updatedAt: number
}

/** All that was heard up to some pause, and what stands in its place now that it is tidied. */
export interface TidiedWords {
  readonly heard: string
  readonly text: string
}

/** What is heard goes on behind what is tidied. */
export const withTidied = (heard: string, tidied: TidiedWords | undefined): string =>
  tidied && heard.startsWith(tidied.heard) ? tidied.text + heard.slice(tidied.heard.length) : heard

/** Why the last text stayed as it was heard. "noModel": the conversation's provider has none that may be asked. */
export type TidyingProblem = 'noModel' | 'limit' | 'slow' | 'useless' | 'failed'

/** What a session will run on that is yet to be made. Nobody else is to read what is said in it. */
export interface SpokenSession {
  readonly agentKind: AgentKind
  readonly providerId: string | null
  readonly model: string
}

/** What stands around the place where somebody speaks. */
export interface SpokenPlace {
  readonly before: string
  readonly after: string
  readonly session?: SpokenSession | undefined
}

/** A dictated text that the user has changed before sending it. */
export interface SpokenCorrection {
  readonly draftId: string
  /** What the service had understood. */
  readonly heard: string
  /** What was written for it. */
  readonly said: string
  /** The whole message as it is sent. */
  readonly corrected: string
  readonly session?: SpokenSession | undefined
}

/** What a page hears of a run that it has begun. */
export type VoiceRunNews =
  | { readonly kind: 'text'; readonly runId: string; readonly segment: VoiceInputSegment }
  /** Takes the place of what was heard, where no hand has touched that. */
  | { readonly kind: 'tidied'; readonly runId: string; readonly words: TidiedWords }
  /** While the line is down, what is said waits. */
  | { readonly kind: 'line'; readonly runId: string; readonly isUp: boolean }
  /** The line is down, or nobody speaks, for so long that no more sound can wait: the recording has to end. */
  | { readonly kind: 'full'; readonly runId: string }
  /** Somebody has spoken, and the user wants nobody's voice but their own to count. */
  | { readonly kind: 'othersOnly'; readonly runId: string }
  /** The run has ended before its page wanted that. What was understood has come as a text before. */
  | { readonly kind: 'failed'; readonly runId: string; readonly failure: VoiceFailure }

/** What was said in a page that has gone since. It belongs into the draft in which it began. */
export interface LeftWords {
  readonly runId: string
  readonly draftId: string
  readonly text: string
  /** Its page had all of it, and waited only for the tidied text. */
  readonly isWritten?: true
  readonly failure?: VoiceFailure
}
