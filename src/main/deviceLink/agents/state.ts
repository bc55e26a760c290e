/*
 * Takes a snapshot of a session as plain data and reads such a snapshot back from a value of
 * unknown shape. `AT_REST` holds the same values that the reading falls back to.
 */
import { isRecord } from '@marnu/maker-shared/records'
import type { AgentSessionHandle } from '../../engine/types'

/** What the other computer has to know of the agent at any time, without asking. */
export interface FarState {
  readonly requestSessionId: string | null
  readonly isTurnRunning: boolean
  readonly hasBackgroundTask: boolean
  /** Null: it can't be told. */
  readonly isPlanning: boolean | null
}

export const AT_REST: FarState = {
  requestSessionId: null,
  isTurnRunning: false,
  hasBackgroundTask: false,
  isPlanning: null,
}

export const stateOf = (handle: AgentSessionHandle): FarState => ({
  requestSessionId: handle.requestSessionId ?? null,
  isTurnRunning: handle.isTurnRunning(),
  hasBackgroundTask: handle.hasBackgroundTask?.() ?? false,
  isPlanning: handle.getExecutionPlanMode?.() ?? null,
})

/**
 * Checks the fields one by one, so a bad one spoils no other: `{ isTurnRunning: true, isPlanning:
 * 1 }` gives a running turn with `isPlanning` null. What is no record gives the values of
 * `AT_REST`.
 */
export function readState(value: unknown): FarState {
  const { requestSessionId, isTurnRunning, hasBackgroundTask, isPlanning } = isRecord(value) ? value : {}
  return {
    requestSessionId: typeof requestSessionId === 'string' ? requestSessionId : null,
    isTurnRunning: isTurnRunning === true,
    hasBackgroundTask: hasBackgroundTask === true,
    isPlanning: typeof isPlanning === 'boolean' ? isPlanning : null,
  }
}
