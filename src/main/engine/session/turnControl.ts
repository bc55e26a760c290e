/*
 * Keeps one state object per turn, fed by the session's events and interactions, and uses it to
 * time two kinds of stop. A graceful stop waits until no tool is at work, then asks the agent. A
 * tool loop stop waits until each full tool result has its summary, then has the host interrupt
 * the turn. Events of another generation or of background work are ignored. Work that outlives its
 * turn keeps the old state object, so it can't disturb the next turn.
 */
import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import type { Logger } from '../../foundation/types'

/** A pattern of tool calls that the turn is stopped for. */
export interface ToolLoopDetection {
  readonly reason: string
  readonly count: number
}

/** Watches the tool calls of one turn. */
interface ToolLoopMonitor {
  observe(event: SessionEvent): void
  dispose(): void
}

export type ToolLoopMonitorFactory = (turn: {
  context(): { readonly sessionId: string; readonly agentKind: string; readonly model: string }
  onReviewedStop(detection: ToolLoopDetection): void
  readonly logger: Logger
}) => ToolLoopMonitor

/**
 * Starts at 'none' and never returns to it within a turn. While the agent is being asked, the
 * state still shows its former value; gracefulStopPromise tells that a stop is under way.
 */
type GracefulStopState = 'none' | 'requested' | 'waiting-for-safe-point' | 'unconfirmed'

export type GracefulStopResult =
  | { readonly status: 'no-active-turn' }
  | { readonly status: 'requested' | 'waiting-for-safe-point'; readonly turnGeneration: number }
  | { readonly status: 'unconfirmed'; readonly turnGeneration: number; readonly reason: 'provider-did-not-confirm' }
  | { readonly status: 'unsupported'; readonly reason: 'provider-not-supported' }

export interface TurnControlSnapshot {
  readonly active: boolean
  readonly turnGeneration: number | null
  readonly activeToolCount: number
  readonly pendingInteractionCount: number
  readonly gracefulStopState: GracefulStopState
}

interface TurnControlState {
  readonly generation: number
  readonly toolLoopMonitor: ToolLoopMonitor | undefined
  /** A stop that waits until the results of the tools are complete. */
  pendingToolLoop: ToolLoopDetection | undefined
  /**
   * Ids whose tool_result_full has come but whose tool_result has not.
   */
  readonly awaitingToolResultSummaries: Set<string>
  readonly activeToolIds: Set<string>
  /**
   * Tools started without an id can only be counted, not told apart.
   */
  anonymousActiveTools: number
  /**
   * Open interactions per tool id, as one tool can have several at once.
   */
  readonly pendingInteractionToolIds: Map<string, number>
  gracefulStopState: GracefulStopState
  gracefulStopPromise: Promise<GracefulStopResult> | undefined
}

export interface TurnControlHost {
  createMonitor?(onReviewedStop: (detection: ToolLoopDetection) => void): ToolLoopMonitor
  interruptToolLoop(detection: ToolLoopDetection, generation: number): void
  /** Absent when the agent can't stop gracefully. True when it confirmed the stop. */
  readonly stopAgent: (() => Promise<boolean>) | undefined
  readonly logger: Logger
}

/** What the running turn is doing: its tools, its questions and whether it is to stop. */
export class TurnControl {
  #state: TurnControlState | undefined
  readonly #host: TurnControlHost

  constructor(host: TurnControlHost) {
    this.#host = host
  }

  beginTurnControl(generation: number): void {
    this.endTurnControl()
    this.#state = {
      generation,
      toolLoopMonitor: this.#host.createMonitor?.((detection) => this.#stopToolLoop(detection, generation)),
      pendingToolLoop: undefined,
      awaitingToolResultSummaries: new Set(),
      activeToolIds: new Set(),
      anonymousActiveTools: 0,
      pendingInteractionToolIds: new Map(),
      gracefulStopState: 'none',
      gracefulStopPromise: undefined,
    }
  }

  /**
   * A tool loop stop that still waits is dropped with the state. A graceful stop already issued
   * runs on and answers its callers.
   */
  endTurnControl(): void {
    this.#state?.toolLoopMonitor?.dispose()
    this.#state = undefined
  }

  getTurnControlSnapshot(): TurnControlSnapshot {
    const state = this.#state
    return {
      active: state !== undefined,
      turnGeneration: state?.generation ?? null,
      activeToolCount: state ? state.activeToolIds.size + state.anonymousActiveTools : 0,
      pendingInteractionCount: [...(state?.pendingInteractionToolIds.values() ?? [])].reduce((sum, n) => sum + n, 0),
      gracefulStopState: state?.gracefulStopState ?? 'none',
    }
  }

  observeTurnControl(event: SessionEvent, generation: number): void {
    const state = this.#state
    if (state?.generation !== generation || event.turnScope === 'background') return
    if (event.type === 'tool_use') {
      const { toolUseId, runtimeActivity } = event.data
      // A snapshot doesn't count as the start of a tool.
      if (runtimeActivity === 'snapshot') return
      if (toolUseId) state.activeToolIds.add(toolUseId)
      else state.anonymousActiveTools += 1
    } else if (event.type === 'tool_result_full' || event.type === 'tool_result') {
      const ended = event.type === 'tool_result' ? event.data.toolUseIds : [event.data.toolUseId]
      for (const id of ended) state.activeToolIds.delete(id)
      // A tool_result without ids ends one anonymous tool: a count of 2 becomes 1, and it never
      // falls below 0.
      if (!ended.length && state.anonymousActiveTools > 0) state.anonymousActiveTools -= 1
      this.#stopAtSafePoint(state)
    }
  }

  /** Called once the listeners have the event: a tool loop may end the turn here. */
  trackToolResultSummaries(event: SessionEvent, generation: number): void {
    const state = this.#state
    if (state?.generation !== generation || event.turnScope === 'background') return
    const awaiting = state.awaitingToolResultSummaries
    if (event.type === 'tool_result_full') awaiting.add(event.data.toolUseId)
    if (event.type === 'tool_result') for (const id of event.data.toolUseIds) awaiting.delete(id)
    // The monitor may report a loop during this very call, so pendingToolLoop is read only
    // afterwards.
    state.toolLoopMonitor?.observe(event)
    const detection = state.pendingToolLoop
    // With full results for a and b, the summary of a leaves one id and the stop waits on; the
    // summary of b empties the set and the turn is interrupted.
    if (!detection || awaiting.size) return
    // Cleared before the interruption, so that a later event doesn't trigger it again.
    state.pendingToolLoop = undefined
    this.#host.interruptToolLoop(detection, generation)
  }

  /** The answer ends the observation. */
  observeInteractionStarted({ toolUseId }: InteractionRequest): () => void {
    const state = this.#state
    const tool = toolUseId?.trim()
    if (!state || !tool) return () => {}
    // Held by the closure below, so an interaction that ends late changes the map of its own turn,
    // not that of the next.
    const pending = state.pendingInteractionToolIds
    pending.set(tool, (pending.get(tool) ?? 0) + 1)
    // A tool that begins to wait for the user may have been the last one in the way of a stop.
    this.#stopAtSafePoint(state)
    return () => {
      // Each call takes one off, so call it once per interaction: two on the same tool go from 2
      // to 1, then the entry is deleted.
      const left = (pending.get(tool) ?? 0) - 1
      if (left > 0) pending.set(tool, left)
      else pending.delete(tool)
    }
  }

  /**
   * Answers 'waiting-for-safe-point' at once instead of waiting for the tools; the stop then
   * follows from #stopAtSafePoint. Calls made while the agent is being asked share that one
   * promise.
   */
  async requestGracefulStop(): Promise<GracefulStopResult> {
    const state = this.#state
    if (!state) return { status: 'no-active-turn' }
    if (!this.#host.stopAgent) return { status: 'unsupported', reason: 'provider-not-supported' }
    if (state.gracefulStopPromise) return state.gracefulStopPromise
    const { gracefulStopState } = state
    // The agent is asked once per turn: after an unconfirmed stop, a further request gets the same
    // answer without a new attempt.
    if (gracefulStopState === 'requested' || gracefulStopState === 'unconfirmed') return stopResult(state)
    if (isAtSafePoint(state)) return this.#issueGracefulStop(state)
    state.gracefulStopState = 'waiting-for-safe-point'
    return stopResult(state)
  }

  #stopAtSafePoint(state: TurnControlState): void {
    // The state stays 'waiting-for-safe-point' while the agent is being asked, so the promise is
    // what keeps further events from issuing a second stop.
    if (state.gracefulStopState !== 'waiting-for-safe-point' || state.gracefulStopPromise) return
    if (isAtSafePoint(state)) void this.#issueGracefulStop(state)
  }

  #issueGracefulStop(state: TurnControlState): Promise<GracefulStopResult> {
    const stop = async () => {
      try {
        // A false answer and an error both end as 'unconfirmed', so a failing agent doesn't reject
        // the promise that callers share.
        state.gracefulStopState = (await this.#host.stopAgent?.()) ? 'requested' : 'unconfirmed'
      } catch (error) {
        this.#host.logger.warn('graceful stop failed', { generation: state.generation, error })
        state.gracefulStopState = 'unconfirmed'
      }
      state.gracefulStopPromise = undefined
      return stopResult(state)
    }
    // Once stopAgent has returned its promise, stop() gives way at the await, so this assignment
    // comes before the line that clears the field.
    state.gracefulStopPromise = stop()
    return state.gracefulStopPromise
  }

  /** The last results are still shown: the turn ends after them. */
  #stopToolLoop(detection: ToolLoopDetection, generation: number): void {
    const state = this.#state
    // A later detection replaces one that is still waiting.
    if (state?.generation === generation && state.awaitingToolResultSummaries.size) state.pendingToolLoop = detection
    else this.#host.interruptToolLoop(detection, generation)
  }
}

/** Nothing is being done: no tool runs, or those that were started wait for the user. */
function isAtSafePoint(state: TurnControlState): boolean {
  // With a and b active and only a waiting for the user, this is false; once b asks too, it is
  // true. An anonymous tool can't be matched to an interaction, so it blocks until its result
  // comes. No tools at all counts as safe.
  return (
    state.anonymousActiveTools === 0 &&
    [...state.activeToolIds].every((toolUseId) => state.pendingInteractionToolIds.has(toolUseId))
  )
}

/**
 * The result type has no 'none'; the callers here have set another state before they ask.
 */
function stopResult({ gracefulStopState: status, generation }: TurnControlState): GracefulStopResult {
  if (status === 'unconfirmed') return { status, turnGeneration: generation, reason: 'provider-did-not-confirm' }
  return { status: status === 'none' ? 'requested' : status, turnGeneration: generation }
}
