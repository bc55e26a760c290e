import { stat } from 'node:fs/promises'
import type { SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import type { InputRecords } from '../engine'
import type { SessionRecords } from '../sessions'
import { type AskAgentDeps, askAgent } from './askAgent'
import { type CommandEnd, runCommand } from './runCommand'
import type { RunContext } from './scheduler'
import type { RunEnd, ScheduleStore } from './store'

const CHECK_LIMIT_MS = 60_000
const SCRIPT_LIMIT_MS = 60 * 60_000

export interface RunScheduleDeps extends Omit<AskAgentDeps, 'records'> {
  readonly store: ScheduleStore
  readonly records: AskAgentDeps['records'] & Pick<SessionRecords, 'createSession'>
  readonly inputRecords: Pick<InputRecords, 'readCreateOptions'>
  readonly environment: () => Promise<NodeJS.ProcessEnv>
  readonly homeFolder: string
}

/** One run of a schedule, from its check to its end. */
export async function runSchedule(
  deps: RunScheduleDeps,
  schedule: ScheduleRecord,
  context: RunContext,
): Promise<RunEnd> {
  const { preRunHook, executionMode, scriptConfig } = schedule
  const run = async (command: string, timeoutMs: number): Promise<CommandEnd> => {
    const workingDir = schedule.workingDir ?? deps.homeFolder
    await requireFolder(workingDir)
    return runCommand({ command, workingDir, timeoutMs, env: await deps.environment(), signal: context.signal })
  }
  if (preRunHook) {
    const check = await run(preRunHook.command, preRunHook.timeoutMs ?? CHECK_LIMIT_MS)
    if (check.timedOut) return { status: 'failed', errorMsg: 'pre-run hook took too long' }
    // As in a shell: success means that there is something to do.
    if (check.exitCode !== 0) return { status: 'skipped', resultText: (check.stdout || check.stderr).trim() || null }
  }
  if (executionMode === 'agent') return runAgent(deps, schedule, context)
  const end = await run(scriptConfig?.command ?? '', scriptConfig?.timeoutMs ?? SCRIPT_LIMIT_MS)
  const resultText = end.stdout.trim() || null
  if (end.timedOut) return { status: 'failed', errorMsg: 'The script took too long.', resultText }
  if (end.exitCode === 0) return { status: 'success', resultText }
  return { status: 'failed', errorMsg: end.stderr.trim() || `The script ended with code ${end.exitCode}.`, resultText }
}

async function runAgent(deps: RunScheduleDeps, schedule: ScheduleRecord, context: RunContext): Promise<RunEnd> {
  const { sessionId, createOpts } = await findSession(deps, schedule)
  context.signal.throwIfAborted()
  await context.onSessionBound(sessionId)
  return askAgent(deps, { sessionId, schedule, createOpts, context })
}

async function findSession(deps: RunScheduleDeps, schedule: ScheduleRecord) {
  const { records, inputRecords, store } = deps
  const { id, name, targetSessionId, persistentSession, workspaceKind, agentKind, effort, fastMode } = schedule
  const target = targetSessionId && (await inputRecords.readCreateOptions(targetSessionId))
  if (target) return { sessionId: target.id, createOpts: target }
  if (targetSessionId && !persistentSession)
    throw new Error('The session of this schedule is gone. Choose another one.')
  const workingDir = workspaceKind === 'project' ? (schedule.workingDir ?? '') : ''
  if (workspaceKind === 'project') await requireFolder(workingDir)
  const createOpts: SessionCreateOptions = {
    agentKind,
    workingDir,
    model: schedule.model ?? '',
    providerId: schedule.providerId,
    effort,
    fastMode,
    // Nobody sits there to answer.
    permissionMode: 'bypassPermissions',
  }
  const sessionId = await records.createSession({ ...createOpts, workspaceKind, title: name }, 'scheduler')
  if (persistentSession) await store.setTargetSession(id, sessionId)
  const stored = await inputRecords.readCreateOptions(sessionId)
  return { sessionId, createOpts: stored ?? createOpts }
}

async function requireFolder(folder: string): Promise<void> {
  const found = await stat(folder).catch(() => null)
  if (!found?.isDirectory()) throw new Error(`There is no folder ${folder}.`)
}
