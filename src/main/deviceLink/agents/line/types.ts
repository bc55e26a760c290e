import type { deviceAgentChannels } from '@marnu/maker-shared/channels'
import type { JsonRecord } from '@marnu/maker-shared/records'

/**
 * All that travels for agents that work on another computer. Each request may be sent again: it counts once.
 * "open" { run }; "read" { run, from, isAhead? } answers { text, at, isOver? } as soon as there is something, "ahead" only
 * what no earlier read has been given; "write" { run, at, text };
 * "stop" { run } ends the agent's turn; "close" { run }.
 */
export type RunMethod = keyof typeof deviceAgentChannels.deviceAgents

export interface RunRequestOptions {
  readonly timeoutMs: number
  /** Goes ahead of long messages that wait. */
  readonly isUrgent?: boolean
}

/** Asks the app of another computer. Fails with a `code` that says whether another try makes sense. */
export type AskRuns = (method: RunMethod, request: JsonRecord, options: RunRequestOptions) => Promise<unknown>

export interface RunTiming {
  /** So long a read waits for something to come. */
  readonly readWaitMs: number
  /** So long an answer may take beyond that. */
  readonly answerLimitMs: number
  /** Without an answer for so long, the agent on the other computer is given up, and what it has begun here ends. */
  readonly lostMs: number
  /** An agent whose computer has not read for so long ends. */
  readonly unreadMs: number
  /** How long an ended run is kept for a computer that has not read its end. */
  readonly rememberMs: number
  readonly retryFirstMs: number
  readonly retryMostMs: number
}
