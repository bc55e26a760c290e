import type { AgentInputState } from './state'

/** What the parts of a session's queue ask of it. */
export interface QueuePartHost {
  readonly state: AgentInputState
  /** False once the queue is disposed of, or its data owner is no longer the active one. */
  isCurrent(): boolean
  /** Resolves when the state that is the newest now is written. */
  stored(): Promise<void>
  ensureRestored(): Promise<void>
  /** Tells windows and the stored queue of a change. */
  changed(): void
  /** Lets the next input go when nothing is in its way. */
  drain(): void
}
