/*
 * Serves the `task-request` slot, through which plug-ins begin agent sessions, write to them, look
 * at them and end them. A message's `action` picks a handler, which finds the plug-in's own row in
 * the request table and passes the work on to `sessions`, `choices` or `coordinator`. A `create`
 * row shares its id with the session and so makes it the plug-in's; an `input` row stands for one
 * message, is written before that is queued, and is settled once its end is known. `follow` waits
 * for that end in the background, and `reconcile` finds it out for rows that nobody follows.
 */
import { randomUUID } from 'node:crypto'
import { AGENT_KINDS, fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { HiddenGhostTask } from '@marnu/maker-shared/channels'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { InputCoordinator, InputEnd } from '../../engine'
import { errorText } from '../../foundation/errorCode'
import { createStops } from '../../foundation/stops'
import type { Logger } from '../../foundation/types'
import type { SessionRecords } from '../../sessions'
import { createAllowance } from '../jobs/allowance'
import { wordsOf } from '../jobs/words'
import { refusal } from '../runtime/slots'
import type { GhostSlotRequest, GhostSlots, InstalledGhost, InstalledGhosts } from '../types'
import { type ApprovalOptions, createTaskApprovals } from './approvals'
import type { TaskCause } from './causes'
import {
  MAX_LISTED_TASKS,
  MAX_PROMPT_CHARS,
  MAX_RECEIPT_CHARS,
  MAX_TITLE_CHARS,
  NEW_TASKS,
  TASK_INPUTS,
} from './limits'
import { createTaskRequests, isTerminal, type RequestStatus, type TaskRequest } from './receipts'
import type { TaskChoice, TaskSessions } from './sessions'
import { PluginTaskError } from './taskError'

export { createCauseReader } from './causes'
export { createTaskSessions } from './sessions'
export { PluginTaskError } from './taskError'

export interface PluginTaskOptions extends ApprovalOptions {
  /**
   * Only its `db` is needed: for the request rows, and for the queries here that join them with
   * the sessions.
   */
  readonly owner: Parameters<typeof createTaskRequests>[0]
  readonly installed: Pick<InstalledGhosts, 'find'>
  readonly slots: GhostSlots
  readonly sessions: TaskSessions
  /**
   * Called once per request and its result handed on, as the token of a click is good for one
   * message.
   */
  readonly readCause: (request: GhostSlotRequest) => Promise<TaskCause | null>
  readonly records: Pick<SessionRecords, 'changeStatus' | 'whenStored' | 'onStatusChanged'> & {
    readonly questions: Pick<SessionRecords['questions'], 'onAsked'>
  }
  readonly coordinator: Pick<InputCoordinator, 'follow' | 'getProjection' | 'ensureQueueRestored' | 'stop' | 'resume'>
  readonly readSession: (sessionId: string) => Promise<SessionRow | null>
  readonly choices: TaskChoices
  /** All that the agent has said about a message. */
  readonly readAnswer: (sessionId: string, clientId: string) => Promise<string>
  readonly log: Logger
}

/**
 * Nothing may be missing here, unlike in a `TaskChoice`: null stands for a provider or effort that
 * wasn't named.
 */
interface Route extends Required<Pick<TaskChoice, 'agentKind' | 'model'>> {
  readonly providerId: string | null
  readonly effort: string | null
  readonly fastMode: boolean
}

/** What runs a session from its next message on. */
export interface TaskChoices {
  /**
   * Keeps the agent: `set_model` comes here only if the message names none, or the one that the
   * session has already.
   */
  change(sessionId: string, patch: Omit<TaskChoice, 'agentKind'>): Promise<void>
  /** Also with another agent. */
  changeRoute(sessionId: string, route: Route): Promise<void>
}

type Message = GhostSlotRequest['message']

/**
 * A function, so that each throw has an error and a stack of its own. Unknown, foreign and deleted
 * tasks get the same answer, so a plug-in doesn't learn that somebody else's exists.
 */
const NOT_FOUND = () => new PluginTaskError('TASK_NOT_FOUND', 'Task not found')
/**
 * From how an input ended to what is stored: `error` with a message becomes `failed` with that
 * text. `left` has no entry, so it must be sorted out before looking here.
 */
const STATUS_OF = { done: 'done', error: 'failed', cancelled: 'cancelled' } as const

/** Sessions in which agents work for plug-ins, at their wish: each belongs to the one that has begun it. */
export function createPluginTasks(options: PluginTaskOptions) {
  const { owner, installed, slots, sessions, readCause, records, coordinator, readSession, readAnswer, choices, log } =
    options
  const approvals = createTaskApprovals(options)
  const requests = createTaskRequests(owner)
  const beginning = createAllowance(NEW_TASKS)
  // Only `send` takes from this one. The first message of a task goes through `say` directly and
  // is paid for by `beginning`.
  const speaking = createAllowance(TASK_INPUTS)
  /** Requests whose end somebody waits for. */
  const followed = new Set<string>()
  // Set by `dispose`. From then on `assertCurrent` refuses, ends are no longer written down, and
  // failures in the background aren't logged.
  let isOver = false

  async function requireTask({ key }: InstalledGhost, taskId: unknown): Promise<SessionRow> {
    // Looks only among the rows of this plug-in. Ids of messages are in the same table, hence the
    // check for `create`, whose id is also that of the session.
    const request = typeof taskId === 'string' ? await requests.find(key, taskId) : null
    const session = request?.operation === 'create' ? await readSession(request.id) : null
    if (!session || session.status === 'deleted') throw NOT_FOUND()
    return session
  }

  /** The task of a plug-in that was removed, or changed, meanwhile. */
  function assertCurrent({ key, revision }: InstalledGhost): void {
    // Needed after a wait, as when the user was being asked. An update under the same key counts
    // too, since approval is given to one revision.
    const now = installed.find(key)
    if (isOver || !now?.enabled || now.revision !== revision) {
      throw new PluginTaskError('CANCELLED', 'The plug-in was changed meanwhile.')
    }
  }

  // Callers don't wait for this. The id stays in `followed` until the end has been written, so
  // that `reconcile` doesn't settle the same request in between.
  function follow(id: string, end: Promise<InputEnd>): void {
    followed.add(id)
    end
      .then(async ({ kind, message, wasTaken }) => {
        // The next start knows more.
        if (isOver || kind === 'left') return
        // An input that nobody finds was never taken, or its conversation is gone.
        const status: RequestStatus = kind === 'cancelled' && !wasTaken ? 'cancelled' : STATUS_OF[kind]
        await requests.settle(id, status, message)
      })
      .catch((error) => !isOver && log.warn('the end of a task was not written down', { error: errorText(error) }))
      .finally(() => followed.delete(id))
  }

  async function say(ghost: InstalledGhost, taskId: string, text: string, cause: TaskCause | null): Promise<string> {
    // Both the id of the request and that of the input in the queue, which is how `reconcile`
    // recognises it there.
    const clientId = `plugin-task:${randomUUID()}`
    await requests.add(ghost.key, { id: clientId, operation: 'input', taskId, status: 'running' })
    assertCurrent(ghost)
    try {
      // `end` comes inside an object, because an async function that returned the bare promise
      // would wait for it, and the plug-in would get its `requestId` only when the agent is
      // through.
      const { end } = await sessions.say(ghost, taskId, { text, clientId, cause })
      follow(clientId, end)
    } catch (error) {
      // Nothing follows this request, so its failure has to be written here, or the row would go
      // on saying `running`.
      await requests.settle(clientId, 'failed', errorText(error))
      throw error
    }
    return clientId
  }

  // Trimmed before it is measured: 100,000 characters and a line break at the end still pass,
  // while blanks alone are refused.
  const promptOf = ({ prompt }: Message): string => {
    const text = typeof prompt === 'string' ? prompt.trim() : ''
    if (text && text.length <= MAX_PROMPT_CHARS) return text
    throw new PluginTaskError('INVALID_REQUEST', `prompt must be a text of at most ${MAX_PROMPT_CHARS} characters`)
  }

  async function create(request: GhostSlotRequest): Promise<unknown> {
    const { ghost, message, signal } = request
    // Prompt and receipt are checked first, so that a malformed request neither uses up a click
    // nor puts a question to the user.
    const text = promptOf(message)
    const receipt = readReceipt(message.receipt)
    const cause = await readCause(request)
    if (!(await approvals.mayBegin(ghost, signal))) {
      throw new PluginTaskError('PERMISSION_DENIED', 'The user has not allowed this plug-in to start tasks.')
    }
    // Taken after the user's consent, so a refusal uses nothing up.
    if (!beginning.take(ghost.key)) throw new PluginTaskError('RATE_LIMITED', 'Too many new tasks.')
    assertCurrent(ghost)
    // Chosen here and not by `sessions.create`, because the row is written before the session and
    // both must have the same id.
    const taskId = randomUUID()
    // First: a session that nobody lists must belong to somebody.
    await requests.add(ghost.key, {
      id: taskId,
      operation: 'create',
      taskId,
      status: 'done',
      ...(receipt && { receipt }),
    })
    try {
      const title = wordsOf(message.title, MAX_TITLE_CHARS) || wordsOf(text, 60)
      const folder = typeof message.folder === 'string' ? message.folder : undefined
      // Hidden unless the message says exactly `false`; a missing `hidden` or the text "false"
      // hides it too. `set_hidden` is the other way round: only `true` hides.
      const wanted = { title, cause, choice: readChoice(message), isHidden: message.hidden !== false }
      await sessions.create(ghost, { ...wanted, ...(folder && { folder }) }, taskId)
      const requestId = await say(ghost, taskId, text, cause)
      return { ok: true, taskId, requestId }
    } catch (error) {
      // A failure here is swallowed, so that the row is still removed and the plug-in hears of the
      // first error.
      await records.changeStatus(taskId, 'deleted').catch(() => undefined) // it was never made
      // Takes the row of the first message along, if `say` had come that far, since that names
      // this task. The listener for deleted sessions may have done it already; a second time
      // changes nothing.
      await requests.remove(taskId)
      throw error
    }
  }

  async function send(request: GhostSlotRequest): Promise<unknown> {
    const { ghost, message } = request
    const text = promptOf(message)
    const { id: taskId, status, planMode, hiddenAt } = await requireTask(ghost, message.taskId)
    const cause = await readCause(request)
    if (status !== 'active') throw new PluginTaskError('TASK_BUSY', 'Archived tasks cannot accept input')
    if (planMode) throw new PluginTaskError('PERMISSION_DENIED', 'Task Plan Mode is active, unknown or changing')
    // Comes after the other checks, so that a message to an archived task, or to one in plan mode,
    // isn't counted.
    if (!speaking.take(ghost.key)) throw new PluginTaskError('RATE_LIMITED', 'Too many messages.')
    // Must come before the projection is read, or what an earlier run left in the queue might not
    // show in it.
    await coordinator.ensureQueueRestored(taskId)
    const { queuePaused, recovery } = coordinator.getProjection(taskId)
    // Nobody sees there that something waits since the app has ended, or a turn has failed.
    if (hiddenAt && (queuePaused || recovery)) coordinator.resume(taskId)
    return { ok: true, taskId, requestId: await say(ghost, taskId, text, cause) }
  }

  /** A request of an earlier run of the app may have ended since, or nobody works on it any more. */
  async function reconcile(request: TaskRequest): Promise<TaskRequest> {
    const { id, taskId } = request
    // Nothing to find out: it has ended for good, or `follow` will settle it. `reconciling` isn't
    // an end, so such a request is looked into again each time it is asked for.
    if (isTerminal(request) || followed.has(id)) return request
    await coordinator.ensureQueueRestored(taskId)
    const { pendingQueue, activeClientId } = coordinator.getProjection(taskId)
    if (activeClientId === id || pendingQueue.some(({ clientId }) => clientId === id)) {
      // Not awaited: the plug-in gets `running` at once, and a later `get_request` finds the end.
      follow(id, coordinator.follow(taskId, id))
      return { ...request, status: 'running' }
    }
    const { kind, message, wasTaken } = await coordinator.follow(taskId, id)
    // Taken and ended with `error` gives `failed` and its message. Cancelled without having been
    // taken gives `reconciling` and the text below.
    const isKnown = kind !== 'left' && wasTaken
    const status = isKnown ? STATUS_OF[kind] : 'reconciling'
    const lost = 'No matching live execution or pending input; inspect the task before sending a new request.'
    const error = isKnown ? message : lost
    await requests.settle(id, status, error)
    return { ...request, status, ...(error && { error }) }
  }

  async function getRequest({ ghost, message }: GhostSlotRequest): Promise<unknown> {
    const { requestId } = message
    const found = typeof requestId === 'string' ? await requests.find(ghost.key, requestId) : null
    // The id of a task is refused here as well: its row is a `create`.
    if (found?.operation !== 'input') throw new PluginTaskError('NOT_FOUND', 'There is no such request.')
    const { taskId, status, error } = await reconcile(found)
    // Before `readAnswer`, so that words still being written aren't missing from the answer.
    await records.whenStored()
    const text = status === 'done' ? await readAnswer(taskId, found.id) : ''
    return { ok: true, requestId, taskId, status, ...(error && { error }), ...(text && { text }) }
  }

  async function get({ ghost, message }: GhostSlotRequest): Promise<unknown> {
    const session = await requireTask(ghost, message.taskId)
    const { activeClientId, error } = coordinator.getProjection(session.id)
    const { receipt } = (await requests.find(ghost.key, session.id)) ?? {}
    return { ok: true, task: { ...tellTask(session), isWorking: activeClientId !== null, error, receipt } }
  }

  async function list({ ghost, message }: GhostSlotRequest): Promise<unknown> {
    // `hidden: true` leaves only hidden tasks, anything else gives both kinds. The message merely
    // chooses between fixed pieces of SQL; the key is bound as a parameter.
    const rows = await owner.db.query<{
      taskId: string
      title: string
      status: string
      updatedAt: number
      hidden: 0 | 1
    }>(
      `SELECT sessions.id AS taskId, title, status, updated_at AS updatedAt, hidden_at IS NOT NULL AS hidden
       FROM sessions JOIN plugin_task_requests AS request ON request.id = sessions.id
       WHERE plugin_id = ? AND operation = 'create' AND source = 'plugin' AND status <> 'deleted'
         ${message.hidden === true ? 'AND hidden_at IS NOT NULL' : ''}
       ORDER BY updated_at DESC, sessions.id DESC LIMIT ${MAX_LISTED_TASKS}`,
      [ghost.key],
    )
    // SQLite answers `IS NOT NULL` with 0 or 1; plug-ins get a boolean.
    return { ok: true, tasks: rows.map(({ hidden, ...task }) => ({ ...task, hidden: hidden === 1 })) }
  }

  // The keys are the names that plug-ins send, and the refusal of an unknown action lists them.
  const actions: Readonly<Record<string, (request: GhostSlotRequest) => Promise<unknown>>> = {
    ...{ create, send, get, list, get_request: getRequest },
    async set_hidden({ ghost, message }) {
      const { id } = await requireTask(ghost, message.taskId)
      return { ok: true, changed: await sessions.setHidden(id, message.hidden === true) }
    },
    async set_model({ ghost, message }) {
      const { id, agentKind: stored } = await requireTask(ghost, message.taskId)
      const { agentKind, ...patch } = readChoice(message)
      const { model, providerId = null, effort = null } = patch
      // With agent and model the whole route is replaced, and a provider or effort not named
      // becomes null. With a model alone only the named fields are passed on. A different agent
      // without a model is refused, as the present model belongs to the present agent.
      if (agentKind && model) await choices.changeRoute(id, { agentKind, model, providerId, effort, fastMode: false })
      else if (!agentKind || agentKind === fromStoredAgentKind(stored)) await choices.change(id, patch)
      else throw new PluginTaskError('INVALID_REQUEST', 'Another agent needs a model of its own.')
      return { ok: true }
    },
    async stop({ ghost, message }) {
      const { id } = await requireTask(ghost, message.taskId)
      await coordinator.stop(id)
      return { ok: true }
    },
    async archive({ ghost, message }) {
      const { id } = await requireTask(ghost, message.taskId)
      // `send` refuses the task from now on, but `get` and `list` still find it: they leave out
      // only deleted ones.
      await records.changeStatus(id, 'archived')
      return { ok: true }
    },
  }

  slots.add('task-request', async (request) => {
    const { ghost, message } = request
    if (!ghost.manifest.agent?.tasks) {
      return refusal('PERMISSION_DENIED', 'The manifest of this plug-in does not declare "agent.tasks".')
    }
    const { action } = message
    // `hasOwn` keeps names such as "constructor", which every object inherits, from passing as
    // actions.
    const act = typeof action === 'string' && Object.hasOwn(actions, action) ? actions[action] : undefined
    if (!act) return refusal('INVALID_REQUEST', `action must be one of ${Object.keys(actions).join(', ')}`)
    return answerTask(() => act(request))
  })

  // Without a limit, unlike `list`: `stop` and `reveal` go through it and must reach every hidden
  // task.
  const listHidden = (ghostKey: string) =>
    owner.db.query<HiddenGhostTask>(
      `SELECT sessions.id AS taskId, title, updated_at AS updatedAt
       FROM sessions JOIN plugin_task_requests AS request ON request.id = sessions.id
       WHERE plugin_id = ? AND operation = 'create' AND hidden_at IS NOT NULL AND status <> 'deleted'
       ORDER BY updated_at DESC, sessions.id DESC`,
      [ghostKey],
    )
  // Tasks that stand in the user's list aren't among these and run on.
  async function stop(ghostKey: string): Promise<void> {
    for (const { taskId } of await listHidden(ghostKey)) await coordinator.stop(taskId)
  }
  async function reveal(ghostKey: string): Promise<void> {
    for (const { taskId } of await listHidden(ghostKey)) await sessions.setHidden(taskId, false)
  }

  // For listeners, which nobody awaits: without the `catch` a failure would be an unhandled
  // rejection.
  const quietly = (work: Promise<unknown>, sessionId: string) =>
    void work.catch((error) => !isOver && log.warn('a task stays as it is', { sessionId, error: errorText(error) }))
  const stops = createStops(log)
  stops.add(
    // What an agent asks in a session that nobody lists would never be answered.
    records.questions.onAsked(({ sessionId }) => quietly(sessions.setHidden(sessionId, false), sessionId)),
    records.onStatusChanged(({ id, status }) => {
      // Removes the row of the task and those of its messages. For sessions that no plug-in has
      // begun it finds nothing.
      if (status === 'deleted') quietly(requests.remove(id), id)
    }),
  )

  return {
    ...approvals,
    listHidden,
    /** Puts them into the list of sessions. */
    reveal,
    /** The plug-in is off: nobody sees what its agents do. */
    stop,
    /** The plug-in is removed: its agents stop, and the user sees what they were at. */
    async release(ghostKey: string): Promise<void> {
      // The order matters: `stop` finds its tasks by their being hidden, which `reveal` ends, and
      // both need the rows that `removeAll` deletes.
      await stop(ghostKey)
      await reveal(ghostKey)
      await requests.removeAll(ghostKey)
    },
    dispose(): void {
      // Rows of messages still at work keep `running`; `reconcile` looks into them when a later
      // run is asked.
      isOver = true
      stops.dispose()
    },
  }
}

/** Refusals are answers; what else goes wrong is the app's own affair. */
export async function answerTask(work: () => Promise<unknown>): Promise<unknown> {
  try {
    // Without `await` a rejection would pass by the `catch` below.
    return await work()
  } catch (error) {
    if (error instanceof PluginTaskError) return refusal(error.code, error.message)
    throw error
  }
}

/**
 * What a plug-in gets to see of a session; other columns of the row aren't passed on.
 */
const tellTask = ({
  id: taskId,
  title,
  status,
  hiddenAt,
  workingDir,
  model,
  permissionMode,
  updatedAt,
}: SessionRow) => ({
  ...{ taskId, title, status, hidden: Boolean(hiddenAt), workingDir, model, permissionMode, updatedAt },
})

/**
 * Drops what it can't use instead of refusing it: an unknown agent, or a value that is empty, no
 * text or longer than 256 characters.
 */
export function readChoice({ agentKind, model, providerId, effort }: Message): TaskChoice {
  const kind = AGENT_KINDS.find((known) => known === agentKind)
  const text = (value: unknown) => (typeof value === 'string' && value.length <= 256 ? value : undefined)
  const given = { model: text(model), providerId: text(providerId), effort: text(effort) }
  // Missing fields are left out, not set to undefined: a new session spreads this over the user's
  // own choice for the plug-in, and an undefined would wipe that out.
  const named = Object.fromEntries(Object.entries(given).filter(([, value]) => value))
  return { ...(kind && { agentKind: kind }), ...named }
}

function readReceipt(receipt: unknown): JsonRecord | undefined {
  if (receipt === undefined) return undefined
  // Measured as JSON, the form in which it is stored: up to 65,536 characters.
  if (isRecord(receipt) && JSON.stringify(receipt).length <= MAX_RECEIPT_CHARS) return receipt
  throw new PluginTaskError('INVALID_REQUEST', 'Task receipt exceeds the supported size')
}
