/*
 * Decides whether a schedule has something to do and does it, with a script in a shell or with an
 * agent in a session. The check and the script go through the same inner `run`, and their exit
 * code and output become the `RunEnd`. An agent's run goes on in `runAgent`, which takes the
 * chosen session or makes one, binds the run to it and hands over to `askAgent`. What can be told
 * to the user as an outcome is returned; a missing folder or an abort is thrown.
 */
import { randomUUID } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { RUN_REASONS } from '@marnu/maker-shared/scheduleRunReasons'
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import type { InputRecords } from '../engine'
import type { SessionRecords } from '../sessions'
import { type AskAgentDeps, askAgent } from './askAgent'
import { whyCheckIsBroken } from './checks/brokenCheck'
import { checkEnvironment } from './checks/checkEnvironment'
import { hasOtherScripts } from './checks/namedScripts'
import { archiveOldWorktrees } from './oldWorktrees'
import { type CommandEnd, runCommand } from './runCommand'
import type { RunContext } from './scheduler'
import type { RunEnd, ScheduleStore } from './scheduleStore'

/**
 * Both limits hold only where the schedule sets none: a minute for a check, an hour for a script.
 */
const CHECK_LIMIT_MS = 60_000
const SCRIPT_LIMIT_MS = 60 * 60_000

export interface RunScheduleDeps extends Omit<AskAgentDeps, 'records'> {
  readonly store: ScheduleStore
  readonly records: AskAgentDeps['records'] & Pick<SessionRecords, 'createSession' | 'makeWorktree' | 'changeStatus'>
  readonly inputRecords: Pick<InputRecords, 'readCreateOptions'>
  /**
   * Asked for again with each command, so the check and the script of one run each get it as it is
   * then.
   */
  readonly environment: () => Promise<NodeJS.ProcessEnv>
  readonly homeFolder: string
  /** Where the app keeps the checks of schedules. */
  readonly checksFolder: string
  readonly processName: (scheduleId: string) => string
}

/** One run of a schedule, from its check to its end. */
export async function runSchedule(
  deps: RunScheduleDeps,
  schedule: ScheduleRecord,
  context: RunContext,
): Promise<RunEnd> {
  const { preRunHook, executionMode, scriptConfig } = schedule
  const isAgent = executionMode === 'agent'
  // Asked before the check, which would otherwise run for a session that is gone.
  const lost = isAgent ? await findLostSession(deps, schedule) : null
  if (lost) return lost
  const run = async (command: string, timeoutMs: number): Promise<CommandEnd> => {
    const workingDir = (await deps.store.workingDirOf(schedule)) ?? deps.homeFolder
    // Starting a process in a missing folder gives an error that seems to be about the program.
    // This one names the folder.
    await requireFolder(workingDir)
    const processName = deps.processName(schedule.id)
    const env = await checkEnvironment(await deps.environment(), deps.checksFolder, schedule.id)
    return runCommand({
      command,
      workingDir,
      processName,
      timeoutMs,
      env,
      signal: context.signal,
    })
  }
  if (preRunHook) {
    // Has to come before the check runs, as it is the changed script that would be run.
    if (await hasOtherScripts(deps.store, schedule)) {
      return { status: 'skipped', errorMsg: RUN_REASONS.scriptChanged, isLast: true }
    }
    const check = await run(preRunHook.command, preRunHook.timeoutMs ?? CHECK_LIMIT_MS)
    // Comes before the exit code is looked at: an interpreter that breaks ends with 1, just as a
    // check that has found nothing.
    const errorMsg = whyCheckIsBroken(check)
    if (errorMsg) return { status: 'failed', errorMsg }
    // As in a shell: success means that there is something to do.
    if (check.exitCode !== 0) return { status: 'skipped', resultText: (check.stdout || check.stderr).trim() || null }
  }
  if (isAgent) return runAgent(deps, schedule, context)
  const end = await run(scriptConfig?.command ?? '', scriptConfig?.timeoutMs ?? SCRIPT_LIMIT_MS)
  // Goes with each of the ends below, so what a script printed before it failed or ran out of time
  // is kept.
  const resultText = end.stdout.trim() || null
  if (end.timedOut) return { status: 'failed', errorMsg: RUN_REASONS.tooLong, resultText }
  if (end.exitCode === 0) return { status: 'success', resultText }
  // A script that does only `exit 3` has no words of its own and gets "The script ended with code
  // 3."
  return { status: 'failed', errorMsg: end.stderr.trim() || `The script ended with code ${end.exitCode}.`, resultText }
}

/** The session that the user has chosen for all runs may be gone. One of the schedule's own is made anew. */
async function findLostSession({ store }: RunScheduleDeps, schedule: ScheduleRecord): Promise<RunEnd | null> {
  const { targetSessionId, persistentSession } = schedule
  // No session chosen, or one of the schedule's own: `runAgent` makes a new one where needed. Only
  // a chosen session that is no longer active ends the schedule's run here.
  if (!targetSessionId || persistentSession || (await store.isSessionActive(targetSessionId))) return null
  return { status: 'skipped', errorMsg: RUN_REASONS.sessionGone, isLast: true }
}

async function runAgent(deps: RunScheduleDeps, schedule: ScheduleRecord, context: RunContext): Promise<RunEnd> {
  const { targetSessionId } = schedule
  // False too for a schedule's own session that has gone, which is then replaced below.
  const isThere = targetSessionId !== null && (await deps.store.isSessionActive(targetSessionId))
  // Its session may have gone while the check ran.
  const lost = isThere ? null : await findLostSession(deps, schedule)
  if (lost) return lost
  context.signal.throwIfAborted()
  const sessionId = isThere ? targetSessionId : await makeSession(deps, schedule)
  if (!isThere && context.signal.aborted) {
    // Stopped while its session was made: nobody would know what that is there for.
    await deps.records.changeStatus(sessionId, 'deleted')
    context.signal.throwIfAborted()
  }
  const wasCutOff = (await deps.store.lastEndIn(sessionId, context.runId)) === 'interrupted'
  await context.onSessionBound(sessionId)
  const createOpts = await deps.inputRecords.readCreateOptions(sessionId)
  if (!createOpts) throw new Error('The session of this run is gone.')
  return askAgent(deps, { sessionId, schedule, createOpts, context, wasCutOff })
}

async function makeSession({ records, store }: RunScheduleDeps, schedule: ScheduleRecord): Promise<string> {
  const { id, name, persistentSession, workspaceKind, agentKind, providerId, effort, fastMode, useWorktree } = schedule
  const sessionId = randomUUID()
  const folder = workspaceKind === 'project' ? (schedule.workingDir ?? '') : ''
  if (workspaceKind === 'project') await requireFolder(folder)
  // Named after the start of the session's id, as in `sched-1b9d6bcd`, so each run gets a folder
  // of its own.
  const worktree = useWorktree && { sessionId, folder, name: `sched-${sessionId.slice(0, 8)}` }
  // Before a new worktree is added, so that they don't pile up with every run.
  if (worktree) await archiveOldWorktrees({ records, store }, id)
  // Made before the session, which needs its folder: if this fails, no session is left without
  // one.
  const workingDir = worktree ? (await records.makeWorktree.call(worktree)).workingDir : folder
  await records.createSession(
    {
      id: sessionId,
      agentKind,
      workingDir,
      workspaceKind,
      title: name,
      model: schedule.model ?? '',
      providerId,
      effort,
      fastMode,
      // Nobody sits there to answer.
      permissionMode: 'bypassPermissions',
    },
    'scheduler',
  )
  // The next run finds the session there and goes on in it. Without this each run makes its own.
  if (persistentSession) await store.setTargetSession(id, sessionId)
  return sessionId
}

async function requireFolder(folder: string): Promise<void> {
  // Any error counts as no folder, and so does a file in its place.
  const found = await stat(folder).catch(() => null)
  if (!found?.isDirectory()) throw new Error(`There is no folder ${folder}.`)
}
