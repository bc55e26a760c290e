import type { RunTiming } from './types'

/** Of a stream in one message of the line. Others that wait go between. */
export const MAX_PIECE_CHARS = 256 * 1024
/** A document that a tool takes or gives, as text within text. */
export const MAX_RECORD_CHARS = 48 * 1024 * 1024
/** What the other side has not taken yet. */
export const MAX_KEPT_CHARS = 64 * 1024 * 1024
/** What one side may want of the other at the same time. */
export const MAX_OPEN_QUESTIONS = 500
/** Agents that work here for other computers. */
export const MAX_RUNS = 32

export const RUN_TIMING: RunTiming = {
  readWaitMs: 15_000,
  answerLimitMs: 15_000,
  lostMs: 60_000,
  unreadMs: 90_000,
  rememberMs: 5 * 60_000,
  retryFirstMs: 200,
  retryMostMs: 3000,
}
