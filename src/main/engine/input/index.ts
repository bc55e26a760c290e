/*
 * Sends each call about a session's input to that session's SessionQueue, which is created on
 * first use and kept in a map by session id. Calls that need a queue go through queueOf; calls
 * that only report or ask about work in progress look into the map and otherwise do nothing or
 * give a neutral answer. All queues share the same hooks, clock and change callback, so a
 * projection from whichever session reaches the same listeners. After dispose has begun, enqueue
 * throws.
 */
import { stat } from 'node:fs/promises'
import { createHook, type Hook } from '@marnu/maker-shared/hook'
import type { InputQueueProjection } from '@marnu/maker-shared/inputQueue'
import { type Clock, systemClock } from '../../foundation/clock'
import { Listeners } from '../../foundation/listeners'
import { createLogger } from '../../foundation/logger'
import type { Logger } from '../../foundation/types'
import type { InputCoordinator, InputHooks, InputRecords, SessionHost } from '../contracts'
import type { ReadReferences } from './inputReferences'
import { SessionQueue } from './sessionQueue'

export interface InputCoordinatorDeps {
  readonly host: Pick<SessionHost, 'createSession' | 'getSession'>
  readonly records: InputRecords
  /** Turns that something interrupted go on by themselves; by default they do. */
  readonly isResumptionOn?: () => boolean
  /**
   * Without it the path is looked up on disk by isExistingDirectory.
   */
  readonly isDirectory?: (path: string) => Promise<boolean>
  readonly clock?: Clock
  readonly logger?: Logger
}

/** Decides, for every session, when which input goes to its agent. */
export function createInputCoordinator(
  deps: InputCoordinatorDeps,
): InputCoordinator & { readonly readReferences: Hook<ReadReferences> } {
  const { host, records, isDirectory = isExistingDirectory, clock = systemClock } = deps
  const { isResumptionOn = () => true } = deps
  const log = deps.logger ?? createLogger('input')
  // Until something else is set, each hook gives a neutral answer: null, false or nothing at all.
  const hooks: InputHooks = {
    findCommand: createHook(() => null),
    screenInput: createHook(() => null),
    beforeDispatchUserTurn: createHook(() => {}),
    onAcceptedQueuedMessage: createHook(() => {}),
    tellBeforeInput: createHook(() => null),
    rightsOfModel: createHook(() => null),
    onUndispatchedUserTurn: createHook(() => {}),
    onDiscardedQueuedMessage: createHook(() => {}),
    isElsewhere: createHook(() => false),
  }
  const readReferences = createHook<ReadReferences>(() => null)
  const queues = new Map<string, SessionQueue>()
  const listeners = new Listeners<[InputQueueProjection]>('input queue projection', log)
  let isDisposed = false
  const onChange = (projection: InputQueueProjection) => listeners.call(projection)

  // Gives the one queue that may act for the session. A queue that no longer calls itself current
  // is disposed and replaced, and the new one is put into the map before it is returned, so that
  // the next call finds it too.
  function queueOf(sessionId: string): SessionQueue {
    const known = queues.get(sessionId)
    if (known?.isCurrent()) return known
    // Not awaited, because callers need the queue at once; the old one may still be winding down
    // while the new one takes calls.
    void known?.dispose()
    const queue = new SessionQueue(sessionId, {
      host,
      records,
      hooks,
      readReferences: readReferences.call,
      isDirectory,
      isResumptionOn,
      clock,
      log,
      onChange,
    })
    queues.set(sessionId, queue)
    return queue
  }

  // The map is emptied before the wait, so a call that comes in meanwhile gets a fresh queue and
  // not one that is ending. Unlike dispose, this keeps the listeners and leaves enqueue working.
  async function endOwnerWork(): Promise<void> {
    const all = [...queues.values()]
    queues.clear()
    await Promise.all(all.map((queue) => queue.dispose()))
  }

  return {
    hooks,
    readReferences,
    async restoreQueues() {
      // If this list can't be read, the whole call rejects; a failure of a single queue does not.
      const sessionIds = await records.listSessionsWithQueue()
      // One queue that can't be read is tried again when its session is used.
      await Promise.allSettled(sessionIds.map((sessionId) => queueOf(sessionId).ensureQueueRestored()))
    },
    enqueue(sessionId, input, options) {
      // Nothing is stored any more.
      if (isDisposed) throw new Error('The app is closing.')
      queueOf(sessionId).enqueue(input, options)
    },
    // Goes through queueOf even for a session without a queue: the input may have had its turn
    // before a restart, and then its end is looked up in the records.
    follow: (sessionId, clientId) => queueOf(sessionId).ends.follow(clientId),
    // An input that nobody follows, or one of a session without a queue, is its own current one,
    // so the id that was passed in comes back.
    currentOf: (sessionId, clientId) => queues.get(sessionId)?.ends.currentOf(clientId) ?? clientId,
    shouldQueueNewTurn: (sessionId) => queueOf(sessionId).shouldQueueNewTurn(),
    ensureQueueRestored: (sessionId) => queueOf(sessionId).ensureQueueRestored(),
    whenStored: (sessionId) => queueOf(sessionId).whenStored(),
    getProjection: (sessionId) => queueOf(sessionId).project(),
    onProjection: (listener) => listeners.add(listener),
    drop: (sessionId, clientId) => queueOf(sessionId).drop(clientId),
    updateContent: (sessionId, clientId, content) => queueOf(sessionId).updateContent(clientId, content),
    move: (sessionId, clientId, position) => queueOf(sessionId).move(clientId, position),
    setHeld: (sessionId, clientId, isHeld) => queueOf(sessionId).setHeld(clientId, isHeld),
    setEditLock: (sessionId, clientId, isLocked) => queueOf(sessionId).setEditLock(clientId, isLocked),
    steer: (sessionId, clientId) => queueOf(sessionId).steer(clientId),
    joinTurn: (sessionId, clientId) => queueOf(sessionId).joinTurn(clientId),
    takeBack: (sessionId, clientId) => queueOf(sessionId).takeBack(clientId),
    resume: (sessionId) => queueOf(sessionId).resume(),
    clearError: (sessionId) => queueOf(sessionId).clearError(),
    retryLastError: (sessionId) => queueOf(sessionId).retryLastError(),
    compact: (sessionId, instructions) => queueOf(sessionId).compact(instructions),
    forgetUndelivered: (sessionId) => queueOf(sessionId).forgetUndelivered(),
    changeHistory: (sessionId, change) => queueOf(sessionId).changeHistory(change),
    stop: (sessionId) => queueOf(sessionId).stop(),
    // A session without a queue has nothing to note, so none is created for this.
    noteModelChosen: (sessionId) => queues.get(sessionId)?.noteModelChosen(),
    offerContinuation: (sessionId) => queueOf(sessionId).offerContinuation(),
    // Without a queue the answer is false, here and in willResume.
    isUnanswered: (sessionId, outcome) => queues.get(sessionId)?.isUnanswered(outcome) ?? false,
    willResume: (sessionId, outcome) => queues.get(sessionId)?.willResume(outcome) ?? false,
    onTurnEnded: (sessionId, outcome) => queues.get(sessionId)?.onTurnEnded(outcome),
    onSessionClosed: (sessionId) => queues.get(sessionId)?.onSessionClosed(),
    getActiveInputClientIds: (sessionId) => queues.get(sessionId)?.getActiveInputClientIds() ?? [],
    endOwnerWork,
    async dispose() {
      // Set before the wait, so that enqueue refuses input while the queues wind down. The
      // listeners go last, so a projection that changes during the disposal still reaches them.
      isDisposed = true
      await Promise.all([...queues.values()].map((queue) => queue.dispose()))
      listeners.clear()
    },
  }
}

/**
 * Follows symbolic links, as stat does: a link to a folder counts as a folder, a link that leads
 * nowhere does not.
 */
async function isExistingDirectory(path: string): Promise<boolean> {
  try {
    return (await stat(path)).isDirectory()
  } catch {
    // Whatever keeps it from being read keeps the agent from working in it.
    return false
  }
}
