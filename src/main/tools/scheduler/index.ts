/*
 * Lets agents list, make, change, start and delete the schedules of the user. A handler that needs
 * consent first works out what the user should see, asks through `mayStore`, and only then acts
 * through `answer`, which turns exceptions into failure results. New schedules are built by
 * `toInput` and changed ones by `changeSchedule`; both pass `parseSchedule` before they are
 * stored. Tools that work on chosen schedules are registered by device, while the two for a
 * current run find it by the session that calls.
 */
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { ScheduleInput, ScheduleRecord, ScheduleTrigger } from '@marnu/maker-shared/schedules'
import * as z from 'zod'
import { errorText } from '../../foundation/errorCode'
import { parseSchedule, type Schedules } from '../../schedules'
import {
  type ConsentDeps,
  createListedServer,
  createToolConsent,
  dataFailure,
  dataPayload,
  type ToolCaller,
  ToolRegistry,
  type ToolResult,
  type ToolServer,
} from '../framework'
import { registerByDevice } from './devices'

export interface SchedulerToolsOptions extends ConsentDeps {
  /**
   * Called when a tool runs, not when the tools are registered, so the server can be built without
   * waiting for the schedules.
   */
  readonly schedules: () => Promise<Schedules>
}

const NO_RUN = 'This session is in no scheduled run.'

/**
 * `answer` knows this text by its beginning and makes NOT_FOUND of it. Reword it only together
 * with the check there.
 */
const notFound = (scheduleId: string) => `Schedule not found: ${scheduleId}`

const id = z.string().min(1)
/** Without defaults: a change leaves alone what it doesn't name. */
const cycle = {
  name: z.string().min(1),
  prompt: z.string().describe('What the agent is asked at each run. It knows nothing of this conversation.'),
  cron: z.string().optional().describe('Five fields of a crontab, on the clock of the user.'),
  interval_minutes: z.number().int().min(1).optional().describe('In place of cron.'),
  once: z.boolean().optional().describe('It runs at the next time only.'),
  working_dir: z.string().optional().describe('A project folder; without it each run is a dialogue.'),
  own_worktree: z.boolean().optional().describe('Each new session works in a git worktree of its own.'),
  persistent_session: z.boolean().optional().describe('All runs go on in one session.'),
  this_session: z.boolean().optional().describe('All runs go on here, in this conversation, with its settings.'),
  silent: z.boolean().optional().describe('The user hears only of failures, and when the agent of a run asks for it.'),
  timezone: z.string().optional(),
}

/** The tools by which agents read and manage the schedules of the user. */
export function createSchedulerTools({ schedules, ...consentDeps }: SchedulerToolsOptions): ToolServer {
  const { captureOwner, rightsOf } = consentDeps
  const askToStore = createToolConsent(consentDeps, { whilePlanning: 'asked' })
  const registry = new ToolRegistry(['scheduler'])
  const category = 'scheduler'

  // Runs `work` on the schedules and wraps what comes of it. Loading them happens inside the
  // `try`, so a failure there becomes a result as well. The code depends on the start of the
  // message alone: an error that doesn't begin with "Schedule not found", such as NO_RUN, is told
  // as INVALID_PARAMS.
  const answer = async (work: (all: Schedules) => Promise<unknown>): Promise<ToolResult> => {
    try {
      return dataPayload(await work(await schedules()))
    } catch (error) {
      const message = errorText(error)
      return dataFailure(message.startsWith('Schedule not found') ? 'NOT_FOUND' : 'INVALID_PARAMS', message)
    }
  }

  /** What runs later runs without asking: the user has to know what that will be. */
  async function mayStore(
    caller: ToolCaller,
    toolName: string,
    input: Readonly<Record<string, unknown>>,
    /** Null: nothing runs. */
    runs: Partial<Pick<ScheduleInput, 'targetSessionId' | 'persistentSession'>> | null,
  ): Promise<boolean> {
    // In a session that the user has chosen they may do what that may.
    const isUnattended = runs !== null && (!runs.targetSessionId || runs.persistentSession)
    // A schedule with `targetSessionId: 's1'` and no persistent session gets no mark. One without
    // a target, or with `persistentSession`, is marked as unattended. For null, as with a
    // deletion, `isUnattended` is false, and spreading false adds nothing to the request.
    const metadata = isUnattended && { metadata: { isUnattended } }
    // `askToStore` answers with a refusal or with nothing, hence the negation: no answer means
    // yes.
    return !(await askToStore(caller, { toolName, input, ...metadata, rules: [] }))
  }

  /** What a project brings along, the user may never have seen: it begins as they see it in the question. */
  async function start(
    scheduleId: string,
    caller: ToolCaller,
    toolName: string,
    work: (all: Schedules, seenAt: number | undefined) => Promise<unknown>,
  ): Promise<ToolResult> {
    // Only a paused schedule that belongs to a project config leads to a question. For others, and
    // for an id that is not found, `work` is called at once.
    const schedule = await (await schedules()).store.get(scheduleId)
    if (schedule?.projectConfigId && schedule.status === 'paused') {
      const { name, prompt, preRunHook, trigger, agentKind, model } = schedule
      // `kind` is dropped so that the question shows the times themselves: of `{ kind: 'cron',
      // cronExpr: '0 9 * * *' }` only `cronExpr` is left. The hook is reduced to its command in
      // the same way, and is absent when there is none.
      const { kind: _, ...times } = trigger
      const seen = { name, prompt, ...(preRunHook && { preRunHook: preRunHook.command }), ...times, agentKind, model }
      if (!(await mayStore(caller, toolName, seen, schedule))) return refused()
    }
    // `updatedAt` comes from the copy that the question was built from, not from a new read. So
    // `resume` and `runNow` are told which state the user has seen. For an unknown id it is
    // undefined.
    return answer((all) => work(all, schedule?.updatedAt))
  }
  const refused = () => dataFailure('PERMISSION_DENIED', 'The user refused this.')

  registerByDevice(registry, 'read', {
    name: 'schedule_list',
    category,
    description: 'Lists the schedules of the user, with when each runs next.',
    inputShape: { query: z.string().default('').describe('Only those in which this text stands.') },
    handler: ({ query }) => answer(async ({ store }) => filterSchedulesByText(await store.list(), query)),
  })
  registerByDevice(registry, 'read', {
    name: 'schedule_get',
    category,
    description: 'Answers all that is set in one schedule.',
    inputShape: { id },
    handler: (args) => answer(({ store }) => store.get(args.id)),
  })
  registerByDevice(registry, 'read', {
    name: 'schedule_list_runs',
    category,
    description: 'Lists the runs of a schedule, the latest first.',
    inputShape: { scheduleId: id, limit: z.number().int().min(1).max(500).optional() },
    handler: ({ scheduleId, limit }) => answer(({ store }) => store.listRuns(scheduleId, limit)),
  })
  registerByDevice(registry, 'write', {
    name: 'schedule_create',
    category,
    description:
      'Makes a schedule: an agent does something at certain times, by itself and without asking. The user confirms it first.',
    inputShape: { ...cycle, agent: z.enum(AGENT_KINDS).optional(), model: z.string().optional() },
    handler: async (args, caller) => {
      const owner = captureOwner()
      // The session of the caller supplies the model and the provider for what the agent leaves
      // open.
      const own = await owner.db.queryOne<{ model: string | null; providerId: string | null }>(
        'SELECT model, provider_id AS providerId FROM sessions WHERE id = ?',
        [caller.sessionId ?? ''],
      )
      // Model and provider are taken over only while the schedule keeps the caller's kind of
      // agent. When a `pi` session asks for another kind, `providerId` is null, and `model` is
      // what the agent gave, or else null.
      const isOwnAgent = !args.agent || args.agent === caller.agentKind
      const schedule = toInput(args, {
        targetSessionId: args.this_session ? (caller.sessionId ?? null) : null,
        agentKind: args.agent ?? caller.agentKind,
        model: args.model ?? (isOwnAgent ? own?.model : null) ?? null,
        providerId: isOwnAgent ? (own?.providerId ?? null) : null,
      })
      // The user is shown the arguments as the agent gave them. Whether the runs are unattended is
      // judged by the finished `schedule`, in which target and persistence are already settled
      // against each other.
      if (!(await mayStore(caller, 'schedule_create', args, schedule))) return refused()
      // `parseSchedule` is called inside the callback, so that what it throws comes back as a
      // failure result instead of leaving the handler.
      return answer(({ create }) => create(parseSchedule(schedule)))
    },
  })
  registerByDevice(registry, 'write', {
    name: 'schedule_update',
    category,
    description: 'Changes a schedule. What is not given stays. The user confirms it first.',
    inputShape: { id, ...z.object(cycle).partial().shape },
    // The change is merged twice. The first merge, `changed`, serves only the question; what is
    // stored is merged anew from the schedule as it stands after the answer. If the agent gave
    // just a name and the user edited the prompt meanwhile, the edited prompt stays.
    handler: async ({ id: scheduleId, ...args }, caller) => {
      const known = await (await schedules()).store.get(scheduleId)
      if (!known) return dataFailure('NOT_FOUND', notFound(scheduleId))
      const changed = changeSchedule(known, args, caller)
      if (!(await mayStore(caller, 'schedule_update', { id: scheduleId, ...args }, changed))) return refused()
      return answer(async ({ store, update }) => {
        // The user may have changed it while they were asked.
        const schedule = await store.get(scheduleId)
        // The schedule can be gone by the time the user has answered. The text of this error makes
        // `answer` tell NOT_FOUND, as the check before the question does.
        if (!schedule) throw new Error(notFound(scheduleId))
        return update(scheduleId, parseSchedule(changeSchedule(schedule, args, caller)))
      })
    },
  })
  registerByDevice(registry, 'write', {
    name: 'schedule_pause',
    category,
    description:
      'Pauses a schedule, which keeps all its settings. A run may pause its own schedule: it still comes to its end.',
    inputShape: { id },
    // A run that pauses its own schedule hands over its own id, so that `pause` knows which run is
    // to come to its end. For other callers the id is undefined.
    handler: (args, caller) =>
      answer(async ({ scheduler, store }) => scheduler.pause(args.id, await ownRun(store, args.id, caller))),
  })
  registerByDevice(registry, 'write', {
    name: 'schedule_resume',
    category,
    description:
      'Lets a paused schedule go on. Its next time counts from now; runs that were missed are not made up for.',
    inputShape: { id },
    handler: (args, caller) =>
      start(args.id, caller, 'schedule_resume', ({ scheduler }, seenAt) => scheduler.resume(args.id, seenAt)),
  })
  registerByDevice(registry, 'write', {
    name: 'schedule_run_now',
    category,
    description: 'Runs a schedule now, besides its times, and answers the id of the run.',
    inputShape: { id },
    handler: (args, caller) =>
      start(args.id, caller, 'schedule_run_now', ({ scheduler }, seenAt) => scheduler.runNow(args.id, seenAt)),
  })
  registerByDevice(registry, 'write', {
    name: 'schedule_delete',
    category,
    description:
      'Deletes a schedule and the list of its runs. The sessions of its runs stay. The user confirms it first.',
    inputShape: { id },
    handler: async (args, caller) => {
      const schedule = await (await schedules()).store.get(args.id)
      // The name is looked up just for the question, as an id alone tells the user little. Null
      // says that nothing will run because of this, so the request gets no unattended mark.
      if (!(await mayStore(caller, 'schedule_delete', { id: args.id, name: schedule?.name }, null))) return refused()
      return answer(async ({ remove, store }) => remove(args.id, await ownRun(store, args.id, caller)))
    },
  })

  registerByDevice(registry, 'write', {
    name: 'schedule_set_pre_run_hook',
    category,
    description:
      'Sets the command that runs before each run of a schedule: only when it succeeds there is something to do. The user confirms it first.',
    inputShape: {
      id,
      command: z.string().optional().describe('Empty: it always runs.'),
      script: z
        .string()
        .optional()
        .describe(
          'In place of command: a JavaScript module for Node. process.exit(0): there is something to do, process.exit(1): nothing. What it has to remember it keeps in the file that process.env.MARNU_CHECK_STATE names.',
        ),
    },
    // Only an undefined `command` counts as missing. An empty one passes, as this is how the hook
    // is taken away.
    handler: async (args, caller) => {
      // The question to the user would not show that this takes the command away.
      if (args.command === undefined && !args.script) return dataFailure('INVALID_PARAMS', 'a command is missing')
      const known = await (await schedules()).store.get(args.id)
      if (!known) return dataFailure('NOT_FOUND', notFound(args.id))
      if (!(await mayStore(caller, 'schedule_set_pre_run_hook', args, known))) return refused()
      // As in `schedule_update`, the schedule is read again after the question. `installCheck` is
      // called only here, so a script that the user refuses is not installed.
      return answer(async ({ store, update, installCheck }) => {
        const schedule = await store.get(args.id)
        if (!schedule) throw new Error(notFound(args.id))
        const { name, preRunHook } = schedule
        // `script` wins when both are given. What `installCheck` answers is stored as the command,
        // and it is told which command this one replaces, or null if there was none.
        const command = args.script
          ? await installCheck({
              name,
              script: args.script,
              workingDir: await store.workingDirOf(schedule),
              replaces: preRunHook?.command ?? null,
            })
          : (args.command ?? '')
        // Spreading the old hook keeps its other settings. Without an old hook the spread adds
        // nothing, and the command stands alone.
        return update(args.id, parseSchedule({ ...schedule, preRunHook: { ...preRunHook, command } }))
      })
    },
  })
  // Takes no `device`: the run is found by the session of the caller.
  registry.register({
    name: 'schedule_silence_current_run',
    category,
    description: 'For the agent of a scheduled run: the user need not hear that it went well.',
    inputShape: {},
    handler: (_, { sessionId }) =>
      answer(async ({ store, silence }) => {
        // `findRunningIn` has to find a schedule for this session. Otherwise an ordinary
        // conversation could silence a run that doesn't exist.
        if (!sessionId || !(await store.findRunningIn(sessionId))) throw new Error(NO_RUN)
        silence(sessionId)
      }),
  })
  registry.register({
    name: 'schedule_notify_current_run',
    category,
    description: 'For the agent of a scheduled run that tells nothing by itself: calls the user, who may be elsewhere.',
    inputShape: {},
    handler: (_, { sessionId }) =>
      answer(async ({ store, callUser }) => {
        const schedule = sessionId ? await store.findRunningIn(sessionId) : null
        // `sessionId` is tested again although `schedule` implies it: TypeScript needs this to
        // take it for a string in the call below.
        if (!sessionId || !schedule) throw new Error(NO_RUN)
        callUser(schedule, sessionId)
      }),
  })

  return createListedServer({
    name: 'marnu_scheduler',
    about: 'Schedules of Marnu: agents that do something at certain times, by themselves. Lists the tools for them.',
    registry,
    groups: { scheduler: 'schedules' },
    captureOwner,
    rightsOf,
  })
}

/** The run of this schedule that the caller itself is. */
async function ownRun(store: Schedules['store'], scheduleId: string, { sessionId }: ToolCaller) {
  // `listRuns` gives the latest first, so a limit of 1 is enough. A schedule that has never run, a
  // run that has ended and one in another session all lead to undefined.
  const [latest] = await store.listRuns(scheduleId, 1)
  return latest?.status === 'running' && latest.sessionId === sessionId ? latest.id : undefined
}

type CycleArgs = z.infer<z.ZodObject<typeof cycle>>

/**
 * Minutes win when both are given: 30 become an `intervalMs` of 1,800,000. Undefined, which an
 * empty `cron` gives too, leaves the choice to the caller: `toInput` then makes a manual trigger,
 * `changeSchedule` keeps the stored one.
 */
function triggerOf(cron: string | undefined, minutes: number | undefined): ScheduleTrigger | undefined {
  if (minutes !== undefined) return { kind: 'interval', intervalMs: minutes * 60_000 }
  return cron ? { kind: 'cron', cronExpr: cron } : undefined
}

/**
 * Gives each setting that the agent left out a definite value: without times the trigger is
 * manual, without a folder the runs are dialogues, and the timezone is that of this process.
 * `once` is stored the other way round, so leaving it out gives `recurring: true`. A target
 * session switches `persistentSession` off, since the runs already go on in one session.
 */
function toInput(
  { name, prompt, cron, interval_minutes: minutes, once, working_dir, ...args }: CycleArgs,
  model: Pick<ScheduleInput, 'agentKind' | 'model' | 'providerId' | 'targetSessionId'>,
): Partial<ScheduleInput> {
  return {
    ...model,
    name,
    prompt,
    trigger: triggerOf(cron, minutes) ?? { kind: 'manual' },
    recurring: !once,
    timezone: args.timezone ?? Intl.DateTimeFormat().resolvedOptions().timeZone,
    workspaceKind: working_dir ? 'project' : 'dialogue',
    workingDir: working_dir ?? null,
    useWorktree: args.own_worktree ?? false,
    persistentSession: !!args.persistent_session && !model.targetSessionId,
    silentWhenIdle: args.silent ?? false,
  }
}

/**
 * Takes a stored value only where the argument is undefined, so an explicit `false` is a change
 * and not a gap. This rests on `cycle` having no defaults: one there would overwrite what the user
 * has set. Fields that no argument names, such as `agentKind` and `model`, come from the spread of
 * `schedule`.
 */
function changeSchedule(schedule: ScheduleRecord, args: Partial<CycleArgs>, { sessionId }: ToolCaller): ScheduleInput {
  const {
    name = schedule.name,
    prompt = schedule.prompt,
    cron,
    interval_minutes: minutes,
    working_dir,
    ...flags
  } = args
  const { this_session: isHere, persistent_session: isPersistent = schedule.persistentSession } = flags
  // There are three cases. With a stored target `s0` and a call from `s1`, leaving `this_session`
  // out keeps `s0`, true gives `s1`, and false gives null.
  const targetSessionId = isHere === undefined ? schedule.targetSessionId : isHere ? (sessionId ?? null) : null
  // The order matters: the stored record comes first and the changes lie over it. An empty
  // `working_dir` counts as not given, so folder and kind stay as they were. `persistentSession`
  // is worked out from the new target, because a change of the target alone can switch it off.
  return {
    ...schedule,
    name,
    prompt,
    trigger: triggerOf(cron, minutes) ?? schedule.trigger,
    ...(working_dir && { workspaceKind: 'project', workingDir: working_dir }),
    timezone: flags.timezone ?? schedule.timezone,
    recurring: flags.once === undefined ? schedule.recurring : !flags.once,
    useWorktree: flags.own_worktree ?? schedule.useWorktree,
    silentWhenIdle: flags.silent ?? schedule.silentWhenIdle,
    targetSessionId,
    persistentSession: isPersistent && !targetSessionId,
  }
}

/**
 * A blank query answers the whole list. Otherwise one field has to contain the text, whatever its
 * case: ` LOOK ` is searched as `look` and finds a schedule named `Look`. Fields that are null or
 * undefined never match.
 */
function filterSchedulesByText(schedules: readonly ScheduleRecord[], query: string): readonly ScheduleRecord[] {
  const wanted = query.trim().toLowerCase()
  if (!wanted) return schedules
  return schedules.filter(({ id: scheduleId, name, prompt, targetSessionId, workingDir, preRunHook, scriptConfig }) =>
    [scheduleId, name, prompt, targetSessionId, workingDir, preRunHook?.command, scriptConfig?.command].some((text) =>
      text?.toLowerCase().includes(wanted),
    ),
  )
}
