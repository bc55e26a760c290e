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

/** What a page hears of a run that it has begun. */
export type VoiceRunNews =
  | { readonly kind: 'text'; readonly runId: string; readonly segment: VoiceInputSegment }
  /** While the line is down, what is said waits. */
  | { readonly kind: 'line'; readonly runId: string; readonly isUp: boolean }
  /** The line is down, or nobody speaks, for so long that no more sound can wait: the recording has to end. */
  | { readonly kind: 'full'; readonly runId: string }
  /** The run has ended before its page wanted that. What was understood has come as a text before. */
  | { readonly kind: 'failed'; readonly runId: string; readonly failure: VoiceFailure }

/** What was said in a page that has gone since. It belongs into the draft in which it began. */
export interface LeftWords {
  readonly runId: string
  readonly draftId: string
  readonly text: string
  readonly failure?: VoiceFailure
}
