import type { InputQueueProjection, QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { RUN_REASONS } from '@marnu/maker-shared/scheduleRunReasons'
import type { InputCoordinator } from '../engine'
import type { SessionRecords } from '../sessions'
import { AppEndsError, type RunContext } from './scheduler'
import type { RunEnd } from './scheduleStore'

/** The session may be in the middle of something, or wait for the user. Then the next run has its chance. */
const QUEUE_LIMIT_MS = 60 * 60_000

export interface FollowInputDeps {
  readonly coordinator: Pick<
    InputCoordinator,
    'enqueue' | 'drop' | 'stop' | 'onProjection' | 'getProjection' | 'getActiveInputClientIds' | 'clearError'
  >
  readonly records: Pick<SessionRecords, 'onTurnEnded' | 'onStatusChanged'>
}

/** Puts an input into the queue of a session, and resolves when its turn is over, or when it never comes to one. */
export function followInput(
  { coordinator, records }: FollowInputDeps,
  sessionId: string,
  input: QueuedAgentInput,
  { signal, setWaiting }: Pick<RunContext, 'signal' | 'setWaiting'>,
): Promise<RunEnd> {
  return new Promise((resolve, reject) => {
    /** A turn that was interrupted goes on with another input than it began with. */
    let current = input.clientId
    let hasBegun = false
    const isActive = () => coordinator.getActiveInputClientIds(sessionId).includes(current)

    const look = ({ sessionId: of, pendingQueue, recovery, error }: InputQueueProjection) => {
      if (of !== sessionId) return
      if (isActive()) {
        hasBegun = true
        return setWaiting(false)
      }
      const continuation = hasBegun && pendingQueue.find(({ autoResumeInfo }) => autoResumeInfo)
      if (continuation) current = continuation.clientId
      const hasFailed = recovery?.clientId === current
      if (!hasFailed && pendingQueue.some(({ clientId }) => clientId === current)) return setWaiting(true)
      // The next run says it anew.
      if (hasFailed) giveUp({ status: 'failed', errorMsg: error ?? 'The agent was not reached.' })
      else settle({ status: 'aborted', errorMsg: RUN_REASONS.stopped })
    }
    const giveUp = (end: RunEnd) => {
      settle(end)
      coordinator.drop(sessionId, current)
    }
    const abort = async () => {
      stopFollowing()
      // With the app the agent ends by itself, and the user may let it go on.
      if (!isActive()) coordinator.drop(sessionId, current)
      else if (!(signal.reason instanceof AppEndsError)) await coordinator.stop(sessionId).catch(() => undefined)
      reject(signal.reason)
    }
    const timer = setTimeout(() => {
      // A turn that goes on after an interruption has a time of its own.
      if (current === input.clientId && !isActive()) giveUp({ status: 'skipped', errorMsg: RUN_REASONS.sessionBusy })
    }, QUEUE_LIMIT_MS).unref()
    const unsubscribe = [
      () => clearTimeout(timer),
      () => signal.removeEventListener('abort', abort),
      // It comes before the queue goes on to the next input.
      records.onTurnEnded(({ id }, { kind, message, willResume }) => {
        if (id !== sessionId || willResume || !isActive()) return
        if (kind === 'done') settle({ status: 'success' })
        else if (kind === 'cancelled') settle({ status: 'aborted', errorMsg: RUN_REASONS.stopped })
        else settle({ status: 'failed', errorMsg: message ?? 'The agent failed.' })
      }),
      records.onStatusChanged(({ id, status }) => {
        if (id === sessionId && status !== 'active') giveUp({ status: 'aborted', errorMsg: RUN_REASONS.sessionPutAway })
      }),
    ]
    const stopFollowing = () => {
      for (const stop of unsubscribe.splice(0)) stop()
    }
    const settle = (end: RunEnd) => {
      stopFollowing()
      resolve(end)
    }
    signal.addEventListener('abort', abort, { once: true })
    coordinator.enqueue(sessionId, input)
    // Only now: before, nobody knows of the input.
    unsubscribe.push(coordinator.onProjection(look))
    look(coordinator.getProjection(sessionId))
  })
}

/**
 * What is left in a session of a run that failed, or that the end of the app cut off, waits for the user there. The next
 * run must not wait with it.
 */
export function clearLeftovers(
  { coordinator }: Pick<FollowInputDeps, 'coordinator'>,
  sessionId: string,
  wasCutOff: boolean,
): void {
  const { pendingQueue, queuePaused } = coordinator.getProjection(sessionId)
  if (queuePaused && wasCutOff) {
    for (const { clientId, autoResumeInfo } of pendingQueue) if (autoResumeInfo) coordinator.drop(sessionId, clientId)
  }
  const { recovery } = coordinator.getProjection(sessionId)
  const failed = recovery?.kind === 'active-turn' ? recovery.item : undefined
  if (failed && (failed.origin?.kind === 'scheduler' || failed.autoResume)) coordinator.clearError(sessionId)
}
