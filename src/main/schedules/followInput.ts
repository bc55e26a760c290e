import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { RUN_REASONS } from '@marnu/maker-shared/scheduleRunReasons'
import type { InputCoordinator, InputEnd } from '../engine'
import { createStops } from '../foundation/stops'
import type { SessionRecords } from '../sessions'
import { AppEndsError, type RunContext } from './scheduler'
import type { RunEnd } from './scheduleStore'

/** The session may be in the middle of something, or wait for the user. Then the next run has its chance. */
const QUEUE_LIMIT_MS = 60 * 60_000

export interface FollowInputDeps {
  readonly coordinator: Pick<
    InputCoordinator,
    | 'enqueue'
    | 'follow'
    | 'currentOf'
    | 'drop'
    | 'stop'
    | 'onProjection'
    | 'getProjection'
    | 'getActiveInputClientIds'
    | 'clearError'
  >
  readonly records: Pick<SessionRecords, 'onStatusChanged'>
}

/** Puts an input into the queue of a session, and resolves when the work on it is over, or when it never comes to that. */
export function followInput(
  { coordinator, records }: FollowInputDeps,
  sessionId: string,
  input: QueuedAgentInput,
  { signal, setWaiting }: Pick<RunContext, 'signal' | 'setWaiting'>,
): Promise<RunEnd> {
  return new Promise((resolve, reject) => {
    const current = () => coordinator.currentOf(sessionId, input.clientId)
    const isActive = () => coordinator.getActiveInputClientIds(sessionId).includes(current())
    const look = () => setWaiting(!isActive())
    const giveUp = (end: RunEnd) => {
      const left = current()
      settle(end)
      coordinator.drop(sessionId, left)
    }
    const abort = async () => {
      stops.dispose()
      // With the app the agent ends by itself, and the user may let it go on.
      if (!isActive()) coordinator.drop(sessionId, current())
      else if (!(signal.reason instanceof AppEndsError)) await coordinator.stop(sessionId).catch(() => undefined)
      reject(signal.reason)
    }
    const timer = setTimeout(() => {
      // A turn that goes on after an interruption has a time of its own.
      if (current() === input.clientId && !isActive()) giveUp({ status: 'skipped', errorMsg: RUN_REASONS.sessionBusy })
    }, QUEUE_LIMIT_MS).unref()
    const stops = createStops()
    stops.add(
      () => clearTimeout(timer),
      () => signal.removeEventListener('abort', abort),
      records.onStatusChanged(({ id, status }) => {
        if (id === sessionId && status !== 'active') giveUp({ status: 'aborted', errorMsg: RUN_REASONS.sessionPutAway })
      }),
    )
    const settle = (end: RunEnd) => {
      stops.dispose()
      resolve(end)
    }
    signal.addEventListener('abort', abort, { once: true })
    coordinator.enqueue(sessionId, input)
    void coordinator.follow(sessionId, input.clientId).then((end) => {
      // The signal tells it, too, and the next start writes it down.
      if (end.kind === 'left') return
      // The next run says it anew.
      if (end.kind === 'error' && !end.wasTaken) coordinator.drop(sessionId, input.clientId)
      settle(toRunEnd(end))
    })
    stops.add(coordinator.onProjection((projection) => projection.sessionId === sessionId && look()))
    look()
  })
}

function toRunEnd({ kind, message }: InputEnd): RunEnd {
  if (kind === 'done') return { status: 'success' }
  if (kind === 'error') return { status: 'failed', errorMsg: message ?? 'The agent failed.' }
  return { status: 'aborted', errorMsg: RUN_REASONS.stopped }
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
