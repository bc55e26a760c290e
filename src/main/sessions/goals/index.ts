import { goalChannels } from '@marnu/maker-shared/channels'
import type { GoalLimits, GoalPatch, GoalState } from '@marnu/maker-shared/goals'
import type { SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { InputCoordinator, InputRecords, LiveSession, TurnOutcome } from '../../engine'
import { requireInteger, requireObject, requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { CaptureOwner, OwnerWork } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { RequestText } from '../../providers'
import { readLastAnswer } from '../rows/said'
import { createGoalInput } from './continuation'
import { judgeGoal } from './goalJudge'
import {
  changeGoal,
  deleteGoal,
  type GoalChange,
  hasUsedTools,
  insertGoal,
  listActiveGoals,
  patchGoal,
  readGoal,
  readUsedTokens,
} from './goalStore'

/** Nobody means to leave a session alone for ever. */
const USUAL_MAX_TURNS = 50
const USUAL_NO_PROGRESS = 3
const CUT_OFF = 'Marnu was closed in the middle of a turn.'
/** So long it takes at most until the end of a turn is heard of here. */
const TURN_END_MS = 1000

export interface GoalsOptions {
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  readonly coordinator: Pick<
    InputCoordinator,
    | 'enqueue'
    | 'follow'
    | 'drop'
    | 'getProjection'
    | 'onProjection'
    | 'ensureQueueRestored'
    | 'stop'
    | 'shouldQueueNewTurn'
    | 'resume'
  >
  readonly inputRecords: Pick<InputRecords, 'readCreateOptions'>
  readonly whenStored: () => Promise<void>
  readonly requestText: RequestText
}

export interface Goals {
  /** Sets the goal, or changes the one that the session works towards. */
  aim(sessionId: string, objective: string): Promise<void>
  noteTurnEnd(session: Pick<LiveSession, 'id' | 'agentKind'>, outcome: TurnOutcome): Promise<void>
  /** Sessions go on where the last run of the app left them. */
  goOn(): Promise<void>
  pause(sessionId: string): Promise<void>
  forget(sessionId: string): Promise<void>
  dispose(): void
}

/** Lets sessions work on by themselves until a goal is reached, or one of its limits. */
export function createGoals(options: GoalsOptions): Goals {
  const { router, captureOwner, coordinator, inputRecords, whenStored, requestText } = options
  const log = createLogger('goals')
  /** The last message towards the goal, by session. */
  const sent = new Map<string, string>()
  /** Sessions that go on once the user has had his say. */
  const waiting = new Set<string>()

  const tell = async (owner: OwnerWork, sessionId: string) =>
    owner.push(goalChannels.goals.onChanged, { sessionId, goal: await readGoal(owner.db, sessionId) })

  async function change(owner: OwnerWork, goal: GoalState, changed: GoalChange): Promise<boolean> {
    const isChanged = await changeGoal(owner.db, goal, changed, Date.now())
    if (isChanged && changed.status !== 'active') takeBack(goal.sessionId)
    if (isChanged) await tell(owner, goal.sessionId)
    return isChanged
  }

  /** The last message, if it still waits behind others. */
  function takeBack(sessionId: string): boolean {
    const clientId = sent.get(sessionId)
    return clientId !== undefined && coordinator.drop(sessionId, clientId)
  }

  function send(goal: GoalState, createOpts: SessionCreateOptions): void {
    const { sessionId } = goal
    const input = createGoalInput(goal, createOpts)
    const owner = captureOwner()
    sent.set(sessionId, input.clientId)
    waiting.delete(sessionId)
    coordinator.enqueue(sessionId, input)
    coordinator
      .follow(sessionId, input.clientId)
      // A message that never reaches the agent has no turn that could end.
      .then(async ({ kind, wasTaken, message = '' }) => {
        if (kind === 'error' && !wasTaken) await noteUnreached(owner, sessionId, message)
      })
      .catch((failure) => log.warn('a goal that waits does not say so', { sessionId, error: errorText(failure) }))
  }

  async function noteUnreached(owner: OwnerWork, sessionId: string, lastReason: string): Promise<void> {
    sent.delete(sessionId)
    const goal = await readGoal(owner.db, sessionId)
    if (goal?.status === 'active') await change(owner, goal, { status: 'blocked', lastReason })
  }

  const stopListening = coordinator.onProjection(({ sessionId }) => {
    if (waiting.has(sessionId) && !coordinator.shouldQueueNewTurn(sessionId)) goOnSoon(sessionId)
  })

  /** The end of a turn leads on by itself; a command of the app, or a message that was taken back, has none. */
  function goOnSoon(sessionId: string): void {
    setTimeout(() => {
      if (!waiting.has(sessionId)) return
      sendNext(captureOwner(), sessionId).catch((error) =>
        log.warn('a session does not go on towards its goal', { sessionId, error: errorText(error) }),
      )
    }, TURN_END_MS).unref()
  }

  /** What the user has said meanwhile comes first. */
  async function sendNext(owner: OwnerWork, sessionId: string): Promise<void> {
    await coordinator.ensureQueueRestored(sessionId)
    const [goal, createOpts] = await Promise.all([
      readGoal(owner.db, sessionId),
      inputRecords.readCreateOptions(sessionId),
    ])
    if (goal?.status !== 'active' || !createOpts || !owner.isCurrent()) return
    if (coordinator.shouldQueueNewTurn(sessionId)) return void waiting.add(sessionId)
    send(goal, createOpts)
  }

  /**
   * The turn that the end of the app has cut off goes on, as the user wants the session to. Not twice in a row: it may be
   * what has ended the app.
   */
  async function goOnAfterExit(owner: OwnerWork, goal: GoalState): Promise<void> {
    const { sessionId } = goal
    await coordinator.ensureQueueRestored(sessionId)
    const { pendingQueue = [], queuePaused } = coordinator.getProjection(sessionId)
    const [next, ...others] = pendingQueue
    const isCutOff = queuePaused && next?.autoResumeInfo?.error.reason === 'app-exit' && !others.length
    if (!isCutOff || goal.lastReason === CUT_OFF) return sendNext(owner, sessionId)
    if (await change(owner, goal, { status: 'active', lastReason: CUT_OFF })) coordinator.resume(sessionId)
  }

  async function noteTurnEnd({ id, agentKind }: Pick<LiveSession, 'id' | 'agentKind'>, outcome: TurnOutcome) {
    // It goes on by itself: this was no end.
    if (outcome.willResume) return
    waiting.delete(id)
    const owner = captureOwner()
    const goal = await readGoal(owner.db, id)
    if (goal?.status !== 'active') return
    if (outcome.kind !== 'done') {
      const isStopped = outcome.kind === 'cancelled'
      const lastReason = isStopped ? 'stopped by user' : (outcome.message ?? 'the turn failed')
      await change(owner, goal, { status: isStopped ? 'paused' : 'blocked', lastReason })
      return
    }
    await whenStored()
    const [answer, hasActed, tokensUsed, createOpts] = await Promise.all([
      readLastAnswer(owner.db, id),
      hasUsedTools(owner.db, id),
      readUsedTokens(owner.db, id, goal.startedAt),
      inputRecords.readCreateOptions(id),
    ])
    const session = createOpts && { agentKind, providerId: createOpts.providerId ?? null, model: createOpts.model }
    const { status, reason } = await judgeGoal(requestText, {
      objective: goal.objective,
      answer: answer ?? '',
      hasActed,
      session: session ?? undefined,
    })
    // Meanwhile the user may have come to want something else, of which this says nothing.
    if ((await readGoal(owner.db, id))?.objective !== goal.objective) return sendNext(owner, id)
    const used = {
      turnsUsed: goal.turnsUsed + 1,
      tokensUsed,
      noProgressStreak: status === 'no_progress' ? goal.noProgressStreak + 1 : 0,
    }
    const isOver =
      used.turnsUsed >= (goal.maxTurns ?? Number.POSITIVE_INFINITY) ||
      used.tokensUsed >= (goal.budgetTokens ?? Number.POSITIVE_INFINITY) ||
      used.noProgressStreak >= (goal.noProgressLimit ?? Number.POSITIVE_INFINITY)
    const next = status === 'complete' || status === 'blocked' ? status : isOver ? 'exhausted' : 'active'
    const isCurrent = await change(owner, goal, { ...used, status: next, lastReason: reason || null })
    if (isCurrent && next === 'active') await sendNext(owner, id)
  }

  async function set(sessionId: string, goal: GoalLimits & { readonly objective: string }): Promise<GoalState> {
    const owner = captureOwner()
    const before = await readGoal(owner.db, sessionId)
    if (before?.status === 'active') {
      if (before.objective === goal.objective) return before
      throwIpcError('GOAL_ALREADY_ACTIVE', 'this session works towards a goal already')
    }
    const { maxTurns, noProgressLimit } = goal
    const limits = { maxTurns: maxTurns ?? USUAL_MAX_TURNS, noProgressLimit: noProgressLimit ?? USUAL_NO_PROGRESS }
    await insertGoal(owner.db, sessionId, { ...goal, ...limits }, Date.now())
    await tell(owner, sessionId)
    const [stored, createOpts] = await Promise.all([
      readGoal(owner.db, sessionId),
      inputRecords.readCreateOptions(sessionId),
    ])
    if (!stored || !createOpts) return throwIpcError('GOAL_NOT_FOUND', 'the session is gone')
    await coordinator.ensureQueueRestored(sessionId)
    // It waits its turn, behind a running one and behind the command that sets the goal.
    send(stored, createOpts)
    // The user's word counts for what a stop has left waiting, too.
    if (coordinator.getProjection(sessionId).queuePaused) coordinator.resume(sessionId)
    return stored
  }

  async function requireGoal(owner: OwnerWork, sessionId: string): Promise<GoalState> {
    return (await readGoal(owner.db, sessionId)) ?? throwIpcError('GOAL_NOT_FOUND', 'this session has no goal')
  }

  /** What the user has asked for himself goes on. */
  async function stopOwnTurn(sessionId: string): Promise<void> {
    const { activeClientId } = coordinator.getProjection(sessionId)
    if (activeClientId && activeClientId === sent.get(sessionId)) await coordinator.stop(sessionId)
  }

  async function update(sessionId: string, patch: GoalPatch): Promise<GoalState> {
    const owner = captureOwner()
    await patchGoal(owner.db, await requireGoal(owner, sessionId), patch, Date.now())
    await tell(owner, sessionId)
    if (patch.objective !== undefined && takeBack(sessionId)) await sendNext(owner, sessionId)
    return requireGoal(owner, sessionId)
  }

  async function pause(sessionId: string): Promise<void> {
    const owner = captureOwner()
    const goal = await requireGoal(owner, sessionId)
    if (goal.status === 'active') await change(owner, goal, { status: 'paused', lastReason: 'paused by user' })
  }

  const idOf = (value: unknown) => requireString(value, 'sessionId')
  const stopServing = router.serve(goalChannels, {
    goals: {
      get: (_, id) => readGoal(captureOwner().db, idOf(id)),
      set: (_, id, value) => set(idOf(id), parseGoal(value)),
      update: (_, id, value) => update(idOf(id), parsePatch(value)),
      pause: (_, id) => pause(idOf(id)),
      async resume(_, id) {
        const owner = captureOwner()
        const goal = await requireGoal(owner, idOf(id))
        if (goal.status === 'active') return
        // Its limits count anew from here.
        const afresh = { noProgressStreak: 0, turnsUsed: 0, tokensUsed: 0, startedAt: Date.now() }
        await change(owner, goal, { status: 'active', lastReason: null, ...afresh })
        // The user's word counts for what a stop has left waiting, too.
        coordinator.resume(goal.sessionId)
        await sendNext(owner, goal.sessionId)
      },
      async clear(_, id) {
        const owner = captureOwner()
        const goal = await requireGoal(owner, idOf(id))
        await deleteGoal(owner.db, goal.sessionId)
        await tell(owner, goal.sessionId)
        if (goal.status === 'active' && !takeBack(goal.sessionId)) await stopOwnTurn(goal.sessionId)
      },
    },
  })

  return {
    async aim(sessionId, objective) {
      const goal = await readGoal(captureOwner().db, sessionId)
      await (goal?.status === 'active' ? update(sessionId, { objective }) : set(sessionId, { objective }))
    },
    noteTurnEnd,
    async goOn() {
      const owner = captureOwner()
      for (const goal of await listActiveGoals(owner.db)) {
        const { sessionId } = goal
        await goOnAfterExit(owner, goal).catch((error) =>
          log.warn('a session does not go on towards its goal', { sessionId, error: errorText(error) }),
        )
      }
    },
    pause,
    forget: (sessionId) => deleteGoal(captureOwner().db, sessionId),
    dispose() {
      stopServing()
      stopListening()
      waiting.clear()
    },
  }
}

function parseObjective(value: unknown): string {
  const objective = requireString(value, 'objective', { maxLength: 20_000 }).trim()
  return objective || throwIpcError('INVALID_PARAMS', 'objective must not be empty')
}

function parsePatch(value: unknown): GoalPatch {
  const given = requireObject(value, 'patch')
  const limit = (name: 'maxTurns' | 'budgetTokens' | 'noProgressLimit') =>
    given[name] !== undefined && { [name]: given[name] === null ? null : requireInteger(given[name], name, { min: 1 }) }
  return {
    ...(given.objective !== undefined && { objective: parseObjective(given.objective) }),
    ...limit('maxTurns'),
    ...limit('budgetTokens'),
    ...limit('noProgressLimit'),
  }
}

function parseGoal(value: unknown) {
  const { objective } = requireObject(value, 'goal')
  return { ...parsePatch(value), objective: parseObjective(objective) }
}
