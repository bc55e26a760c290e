/*
 * Carries the events of live sessions from the agent into the stored rows and out to the windows,
 * and closes the turn when one of them ends it. `prepareSessionEvent` splits and bounds an event
 * first; each part then passes the `projectOutput` hook, where null drops it. What is left goes to
 * the transcript of its session and to the delivery. A terminal event also marks the end in the
 * persister, holds back the delivery and tells the coordinator the outcome. All of this runs
 * synchronously, with database work only queued, and the last context use of each session is the
 * one state kept here.
 */
import { type AgentEventData, isTerminalTurnEvent, type SessionEvent } from '@marnu/maker-shared/agentEvents'
import { createHook } from '@marnu/maker-shared/hook'
import { modelsOfTurn, type UsageByModel } from '@marnu/maker-shared/modelUse'
import type { TurnUsageInput } from '@marnu/maker-shared/turnUsage'
import { type InputCoordinator, isTurnProgress, type LiveSession, type TurnOutcome, turnOutcomeOf } from '../../engine'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import type { OpenRequests } from '../interactions/openRequests'
import type { StoredInputs } from '../persister/inputRecords'
import type { ContextUse, TurnPersister } from '../persister/turnPersister'
import type { EventDelivery } from './eventDelivery'
import { isFencedStaleSessionTerminal, prepareSessionEvent } from './prepareEvent'

export interface PipelineDeps {
  readonly persister: TurnPersister
  readonly inputs: StoredInputs
  readonly interactions: OpenRequests
  readonly delivery: EventDelivery
  readonly onTurnEnded: (session: LiveSession, outcome: TurnOutcome) => void
  readonly logger: Logger
}

/** The way of every event of a live session: into the rows, to the windows, and, when it ends a turn, to the queue. */
export class SessionEventPipeline {
  /**
   * Runs once per prepared event: a result for three tool calls comes through here three times,
   * each time with one id.
   */
  readonly projectOutput = createHook((_: LiveSession, event: SessionEvent): SessionEvent | null => event)
  readonly #deps: PipelineDeps
  readonly #contextUse = new WeakMap<LiveSession, ContextUse>()

  constructor(deps: PipelineDeps) {
    this.#deps = deps
  }

  /** Never waits, so that events of one session can't overtake each other. */
  handleSessionEvent(
    session: LiveSession,
    owner: OwnerWork,
    coordinator: TurnEndCoordinator,
    event: SessionEvent,
  ): void {
    if (!owner.isCurrent()) return
    for (const prepared of prepareSessionEvent(event)) {
      const projected = this.projectOutput.call(session, prepared)
      if (projected) this.#handle(session, owner, coordinator, projected)
    }
  }

  #handle(session: LiveSession, owner: OwnerWork, coordinator: TurnEndCoordinator, told: SessionEvent): void {
    const { persister, inputs, interactions, delivery, logger } = this.#deps
    const { id: sessionId } = session
    const isTerminal = told.turnScope !== 'background' && isTerminalTurnEvent(told)
    // The coordinator is asked with the outcome as it was told. The change to an error happens
    // before the outcome below is worked out, so row, windows and queue all see a failed turn.
    const isSilent =
      isTerminal && endsSilently(told) && coordinator.isUnanswered(sessionId, turnOutcomeOf(told, session))
    const event = isSilent ? asFailure(told) : told
    // An end of generation 3 that arrives while the session is at 4 stops here, before it can
    // touch the transcript or the queue. An end without a generation passes.
    if (isTerminal && isFencedStaleSessionTerminal(session, event)) {
      logger.info('ignored the late end of an earlier turn', { sessionId, generation: event.sessionTurnGeneration })
      return
    }
    const transcript = persister.transcriptOf(sessionId, owner)
    if (isTurnProgress(event)) {
      inputs.noteTurnProgress(sessionId)
      if (transcript.turnStartedAt === null && session.isTurnRunning()) persister.markTurnStarted(sessionId, owner)
    }
    if (event.type === 'status') this.#noteContextUse(session, event.data)
    if (event.type === 'interaction_dismissed') {
      const { requestId, reason, resolvedAs } = event.data
      interactions.dismiss(sessionId, requestId, reason, resolvedAs)
    }

    // A request that is tried again is no news once that has worked.
    const isLasting = event.type === 'error' && !event.data.willRetry
    const ended = isTerminal ? turnOutcomeOf(event, session) : undefined
    // Asked before anything is stored, because the end of a turn that will resume gets no row of
    // its own.
    const willResume = ended !== undefined && coordinator.willResume(sessionId, ended)
    const persist = () =>
      isLasting ? transcript.persistError(event.data, event.agentMeta, event.rowId) : transcript.persist(event)
    // What the projection holds back is neither stored nor delivered, so this has to come before
    // `persist()` is called.
    const shown = transcript.quietOutput.project(event)
    if (!shown) return
    const persisted = willResume ? {} : persist()
    if (!ended) {
      delivery.deliver(owner, { sessionId, event, ...persisted })
      return
    }
    const isQuiet = shown.type === 'done' && shown.data.isQuiet
    const outcome = { ...ended, ...(willResume && { willResume }), ...(isQuiet && { isQuiet }) }
    inputs.noteTurnProgress(sessionId)
    persister.markTurnEnded(sessionId, owner, {
      completed: outcome.kind === 'done',
      isStopped: outcome.kind === 'cancelled',
      use: this.#contextUse.get(session),
      usage: usageOf(event),
    })
    // The order counts. `markTurnEnded` has already queued its write, so this promise covers it.
    // The hold must exist before the end is delivered, or the windows would hear of it at once.
    // The coordinator comes last, so that a queue projection it causes lines up behind the end.
    delivery.holdUntil(sessionId, persister.whenStoredOrBlocked(owner))
    delivery.deliver(owner, { sessionId, event: willResume ? withoutError(event) : shown, ...persisted })
    this.#deps.onTurnEnded(session, outcome)
    coordinator.onTurnEnded(sessionId, outcome)
  }

  #noteContextUse(session: LiveSession, { contextTokens, contextWindow }: ContextUse): void {
    // A reading without a window, or with a window of 0, leaves the earlier one in place; 0 tokens
    // is a valid reading.
    if (!contextWindow || contextTokens === undefined) return
    this.#contextUse.set(session, { contextTokens, contextWindow })
  }
}

type TurnEndCoordinator = Pick<InputCoordinator, 'onTurnEnded' | 'willResume' | 'isUnanswered'>

/** The model was asked, and the agent is content with nothing. */
function endsSilently({ type, data }: SessionEvent): boolean {
  if (type !== 'done' || data.status !== 'completed' || data.result) return false
  // Cached input counts as well: 0 new tokens and 1200 from the cache make 1200, so the model was
  // asked. Without usage the sum is 0 and the end stays a normal one.
  const { inputTokens = 0, cacheReadTokens = 0 } = data.usage ?? {}
  return inputTokens + cacheReadTokens > 0
}

/**
 * Generation, scope and metadata stay on the event, and usage and duration move into the error,
 * where `usageOf` finds them.
 */
function asFailure({ data, type: _, ...event }: SessionEvent): SessionEvent {
  const { usage, durationMs } = data as AgentEventData['done']
  const failure = { message: 'The model ended its turn without a word.', reason: 'empty-response', isTerminal: true }
  return { ...event, type: 'error', data: { ...failure, ...(usage && { usage }), ...(durationMs && { durationMs }) } }
}

/** The windows hear that the turn is over; the queue tells them that it goes on, when and why. */
function withoutError({ data: _, type: __, ...event }: SessionEvent): SessionEvent {
  return { ...event, type: 'done', data: { status: 'cancelled' } }
}

/** A turn that failed has used something, too. */
function usageOf(event: SessionEvent): TurnUsageInput {
  if (event.type !== 'done' && event.type !== 'error') return {}
  const { durationMs } = event.data as Pick<AgentEventData['done'], 'durationMs'>
  const usage: UsageByModel | undefined = event.data.usage
  // Without usage the spreads add nothing, and duration and model may still be set. `modelsOfTurn`
  // is spread last, so a field it returns wins over the same one above.
  return {
    ...usage,
    cacheCreateTokens: usage?.cacheCreationTokens,
    durationMs,
    model: event.agentMeta?.model,
    ...(usage && modelsOfTurn(usage)),
  }
}
