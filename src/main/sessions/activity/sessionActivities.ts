import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { sessionActivityChannels } from '@marnu/maker-shared/channels'
import type { InputQueueProjection } from '@marnu/maker-shared/inputQueue'
import type { SessionActivity, SessionPhase, UnseenEnd } from '@marnu/maker-shared/sessionActivity'
import type { Unsubscribe } from '../../../shell/types'
import type { InputCoordinator, LiveSession, TurnOutcome } from '../../engine'
import { Listeners } from '../../foundation/listeners'
import type { CaptureOwner, OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import type { OpenRequests } from '../interactions/openRequests'
import { MAX_UNSEEN_ENDS } from '../limits'
import type { WriteChain } from '../persister/writeChain'
import type { ActivityChange, SessionActivityList } from '../types'
import { safeSessionActionSummary } from './actionSummaries'

interface ActivityDeps {
  readonly captureOwner: CaptureOwner
  readonly chain: Pick<WriteChain, 'enqueueWrite'>
  readonly interactions: Pick<OpenRequests, 'list' | 'onAsked' | 'onSettled'>
  /** Subagents or commands work there, also beside the turns. */
  readonly hasTasks: (sessionId: string) => boolean
  readonly isLookedAt: (sessionId: string) => boolean
  readonly logger: Logger
}

/** What the input queue of a session tells of its work. */
interface QueueWork {
  readonly activeClientId: string | null
  readonly isStopping: boolean
  /** An interrupted turn can go on: by itself, or when the user says so. */
  readonly continuation: 'waiting' | 'offered' | null
}

/**
 * What the sessions do now. Whatever may change that only notes the session; what has come of it is told once the host has
 * done all that follows. So a message that takes the place of the one before it is no end.
 */
export class SessionActivities implements SessionActivityList {
  readonly #deps: ActivityDeps
  readonly #listeners: Listeners<[ActivityChange]>
  readonly #list = new Map<string, SessionActivity>()
  readonly #turns = new Set<string>()
  readonly #queues = new Map<string, QueueWork>()
  readonly #unseen = new Map<string, UnseenEnd>()
  readonly #noted = new Set<string>()
  #timer: NodeJS.Immediate | undefined
  /** One for each stay of a data owner; nothing in between. */
  #opened: Promise<void> | undefined
  #isOpen = false

  constructor(deps: ActivityDeps) {
    this.#deps = deps
    this.#listeners = new Listeners('session activity', deps.logger)
  }

  /** Hears of questions and queues until the answer is called. */
  follow(coordinator: Pick<InputCoordinator, 'onProjection' | 'follow'>): Unsubscribe {
    const { interactions } = this.#deps
    const stops = [
      coordinator.onProjection((projection) => this.#noteQueue(coordinator, projection)),
      interactions.onAsked(({ sessionId }) => this.#note(sessionId)),
      interactions.onSettled(({ sessionId }) => this.#note(sessionId)),
    ]
    return () => {
      for (const stop of stops) stop()
      clearImmediate(this.#timer)
    }
  }

  /** The owner's data is open: he finds what he has not seen. */
  open(): void {
    const opened = this.#readUnseen(this.#deps.captureOwner()).then((unseen) => {
      if (this.#opened !== opened) return
      for (const [sessionId, end] of unseen) if (!this.#unseen.has(sessionId)) this.#unseen.set(sessionId, end)
      for (const sessionId of [...this.#unseen.keys(), ...this.#noted]) this.#update(sessionId)
      this.#noted.clear()
      this.#isOpen = true
    })
    this.#opened = opened
  }

  /** The owner leaves. What still ends of his is no news to anybody. */
  close(): void {
    this.#opened = undefined
    this.#isOpen = false
    for (const known of [this.#list, this.#turns, this.#queues, this.#unseen, this.#noted]) known.clear()
  }

  async #readUnseen({ db }: OwnerWork): Promise<readonly (readonly [string, UnseenEnd])[]> {
    try {
      const rows = await db.query<{ readonly id: string; readonly end: UnseenEnd }>(
        `SELECT id, unseen_end AS end FROM sessions
         WHERE unseen_end IS NOT NULL AND status <> 'deleted' AND hidden_at IS NULL
         ORDER BY updated_at DESC LIMIT ?`,
        [MAX_UNSEEN_ENDS],
      )
      return rows.map(({ id, end }) => [id, end])
    } catch (error) {
      this.#deps.logger.warn('which sessions nobody has looked at is not known', { error })
      return []
    }
  }

  /** For each event of a live session: of most it needs no more than a look at their type. */
  noteEvent(sessionId: string, { type, data, turnScope }: SessionEvent): void {
    if (type === 'agent_task_update') this.#note(sessionId)
    if (type !== 'status' || !data.isRunning || turnScope === 'background' || this.#turns.has(sessionId)) return
    this.#turns.add(sessionId)
    this.#note(sessionId)
  }

  noteTurnEnd(session: LiveSession, { kind, willResume, isQuiet }: TurnOutcome): void {
    const { id } = session
    this.#turns.delete(id)
    // A turn that was stopped may end with an error.
    const isStopped = kind === 'cancelled' || this.#queues.get(id)?.isStopping || session.hasStartedClosing()
    if (!isStopped && !willResume && !isQuiet) this.#noteEnd(id, kind === 'error' ? 'error' : 'completed')
    this.#note(id)
  }

  /** Its agent has ended, with whatever it was at. */
  noteClosed(sessionId: string): void {
    this.#turns.delete(sessionId)
    this.#note(sessionId)
  }

  noteDeleted(sessionId: string): void {
    this.#unseen.delete(sessionId)
    this.#note(sessionId)
  }

  #noteQueue(coordinator: Pick<InputCoordinator, 'follow'>, projection: InputQueueProjection): void {
    const { sessionId, activeClientId, pendingQueue, queuePaused, queueAbortPending } = projection
    const canGoOn = pendingQueue.some(({ autoResumeInfo }) => autoResumeInfo)
    const continuation = canGoOn ? (queuePaused ? 'offered' : 'waiting') : null
    const known = this.#queues.get(sessionId)
    if (activeClientId === null && !continuation && !queueAbortPending) this.#queues.delete(sessionId)
    else this.#queues.set(sessionId, { activeClientId, continuation, isStopping: queueAbortPending })
    this.#note(sessionId)
    if (activeClientId === null || activeClientId === known?.activeClientId) return
    void coordinator.follow(sessionId, activeClientId).then(({ kind, wasTaken }) => {
      // What an agent had ends with its turn.
      if (wasTaken || kind === 'cancelled' || kind === 'left') return
      this.#noteEnd(sessionId, kind === 'error' ? 'error' : 'completed')
    })
  }

  #noteEnd(sessionId: string, end: UnseenEnd): void {
    if (!this.#deps.isLookedAt(sessionId)) this.#keep(sessionId, end)
  }

  #keep(sessionId: string, end: UnseenEnd | null): void {
    if (end === (this.#unseen.get(sessionId) ?? null)) return
    if (end) this.#unseen.set(sessionId, end)
    else this.#unseen.delete(sessionId)
    this.#deps.chain.enqueueWrite(`unseen-end:${sessionId}`, ({ db }) =>
      db.exec('UPDATE sessions SET unseen_end = ? WHERE id = ?', [end, sessionId]),
    )
    this.#note(sessionId)
  }

  /** Somebody has looked at the session. What was merely in sight may still have failed. */
  async see(sessionId: string, kind: 'passive' | 'explicit'): Promise<void> {
    await this.#opened
    if (kind === 'explicit' || this.#unseen.get(sessionId) === 'completed') this.#keep(sessionId, null)
  }

  async read(): Promise<readonly SessionActivity[]> {
    await this.#opened
    return [...this.#list.values()]
  }

  readonly find = (sessionId: string): SessionActivity | undefined => this.#list.get(sessionId)

  readonly onChanged = (listener: (change: ActivityChange) => void): Unsubscribe => this.#listeners.add(listener)

  #note(sessionId: string): void {
    this.#noted.add(sessionId)
    this.#timer ??= setImmediate(() => {
      this.#timer = undefined
      if (this.#isOpen) this.#tell()
    })
  }

  #tell(): void {
    const changes = [...this.#noted].flatMap((sessionId) => this.#update(sessionId) ?? [])
    this.#noted.clear()
    if (!changes.length) return
    const snapshots = changes.map(({ sessionId, current }) => current ?? idle(sessionId))
    this.#deps.captureOwner().push(sessionActivityChannels.agentIsland.onSessionSnapshots, snapshots)
    for (const change of changes) this.#listeners.call(change)
  }

  /** Nothing when all is as it was. */
  #update(sessionId: string): ActivityChange | undefined {
    const previous = this.#list.get(sessionId)
    const current = this.#look(sessionId)
    if (sessionActivitySnapshotsEqual(previous, current)) return undefined
    if (current) this.#list.set(sessionId, current)
    else this.#list.delete(sessionId)
    return { sessionId, previous, current }
  }

  #look(sessionId: string): SessionActivity | undefined {
    const question = this.#deps.interactions.list(sessionId)[0]?.request.kind
    const hasTasks = this.#deps.hasTasks(sessionId)
    const { activeClientId = null, continuation = null } = this.#queues.get(sessionId) ?? {}
    const isRunning = activeClientId !== null || this.#turns.has(sessionId)
    const phases: readonly (SessionPhase | false | null | undefined)[] = [
      question && 'needs-interaction',
      isRunning && 'running',
      continuation === 'waiting' && 'waiting',
      this.#unseen.get(sessionId),
      continuation === 'offered' && 'needs-interaction',
      hasTasks && 'background',
    ]
    const phase = phases.find(Boolean)
    if (!phase) return undefined
    return {
      sessionId,
      phase,
      isAtWork: isRunning || question !== undefined || hasTasks,
      ...(question && { interactionKind: question }),
      currentActionSummary: safeSessionActionSummary(phase, question),
    }
  }
}

const idle = (sessionId: string): SessionActivity => ({
  sessionId,
  phase: 'idle',
  isAtWork: false,
  currentActionSummary: null,
})

/** The summary follows from the others. */
function sessionActivitySnapshotsEqual(a: SessionActivity | undefined, b: SessionActivity | undefined): boolean {
  return a?.phase === b?.phase && a?.isAtWork === b?.isAtWork && a?.interactionKind === b?.interactionKind
}
