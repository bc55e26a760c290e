/*
 * Turns untyped request data into the typed inputs for schedules and checks. Each parser takes the
 * fields it knows one by one, so unknown ones are dropped, and a value that doesn't fit throws
 * before anything is returned. Types, lengths and allowed values are checked here, but not whether
 * the fields of a schedule make sense together. The time zone test is also used for the schedules
 * in project files.
 */
import path from 'node:path'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { CheckRequest, InstallCheck } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord } from '@marnu/maker-shared/records'
import type { PreRunHook, ScheduleInput, ScheduleTrigger } from '@marnu/maker-shared/schedules'
import { requireBoolean, requireEnum, requireInteger, requireObject, requireString } from '../foundation/arguments'

/**
 * One minute. The shape of the project file has the same lower bound, and the two must agree for a
 * shared schedule to be read back.
 */
const MIN_INTERVAL_MS = 60_000

/**
 * Intl throws a RangeError for a zone it doesn't know, so building the formatter is the whole
 * test; the object itself is always truthy.
 */
export function isTimezone(name: string): boolean {
  try {
    return Boolean(new Intl.DateTimeFormat('en', { timeZone: name }))
  } catch {
    return false
  }
}

export function parseSchedule(value: unknown): ScheduleInput {
  const given = requireObject(value, 'schedule')
  // A missing or null text becomes empty instead of failing, so an empty name or prompt gets
  // through here.
  const text = (name: string) => requireString(given[name] ?? '', name, { allowEmpty: true, maxLength: 100_000 })
  // Only a missing flag means false; any other value, null included, has to pass the boolean
  // check.
  const flag = (name: string) => given[name] !== undefined && requireBoolean(given[name], name)
  const timezone = requireString(given.timezone, 'timezone')
  if (!isTimezone(timezone)) throwIpcError('INVALID_PARAMS', `there is no time zone ${timezone}`)
  // Two flags are on when missing: recurring and notifyDesktop. Optional texts turn from empty to
  // null, so later code has one way to see that nothing was chosen.
  return {
    name: text('name'),
    prompt: text('prompt'),
    trigger: parseTrigger(given.trigger),
    timezone,
    recurring: given.recurring === undefined || requireBoolean(given.recurring, 'recurring'),
    agentKind: requireEnum(given.agentKind, AGENT_KINDS, 'agentKind'),
    model: text('model') || null,
    providerId: text('providerId') || null,
    effort: text('effort') || null,
    fastMode: flag('fastMode'),
    workspaceKind: requireEnum(given.workspaceKind, ['project', 'dialogue'], 'workspaceKind'),
    workingDir: text('workingDir') || null,
    useWorktree: flag('useWorktree'),
    targetSessionId: text('targetSessionId') || null,
    persistentSession: flag('persistentSession'),
    preRunHook: readCommand(given.preRunHook),
    notifyDesktop: given.notifyDesktop === undefined || requireBoolean(given.notifyDesktop, 'notifyDesktop'),
    notifyFeishu: flag('notifyFeishu'),
    notifyWecomGroup: flag('notifyWecomGroup'),
    silentWhenIdle: flag('silentWhenIdle'),
    executionMode: requireEnum(given.executionMode ?? 'agent', ['agent', 'script'], 'executionMode'),
    scriptConfig: readCommand(given.scriptConfig),
  }
}

type TriggerKind = ScheduleTrigger['kind']

/**
 * The keys are also the list of accepted kinds in parseTrigger, and the Record type demands a
 * parser for each kind.
 */
const TRIGGERS: Readonly<Record<TriggerKind, (given: Readonly<Record<string, unknown>>) => ScheduleTrigger>> = {
  // Only trimmed and bounded in length; whether the expression is valid cron is not decided here.
  cron: ({ cronExpr }) => ({
    kind: 'cron',
    cronExpr: requireString(cronExpr, 'trigger.cronExpr', { maxLength: 1000 }).trim(),
  }),
  interval: ({ intervalMs }) => ({
    kind: 'interval',
    intervalMs: requireInteger(intervalMs, 'trigger.intervalMs', { min: MIN_INTERVAL_MS }),
  }),
  manual: () => ({ kind: 'manual' }),
}

function parseTrigger(value: unknown): ScheduleTrigger {
  const given = requireObject(value, 'trigger')
  return TRIGGERS[requireEnum(given.kind, Object.keys(TRIGGERS) as TriggerKind[], 'trigger.kind')](given)
}

/**
 * Serves both the hook and the script. A missing or blank command means none and gives null, but a
 * bad timeout beside a real command throws. The command keeps its outer spaces.
 */
function readCommand(value: unknown): PreRunHook | null {
  if (!isRecord(value) || typeof value.command !== 'string' || !value.command.trim()) return null
  const { command, timeoutMs } = value
  // Spreading false adds nothing, so without a timeout the key is absent rather than undefined.
  return { command, ...(timeoutMs !== undefined && { timeoutMs: requireInteger(timeoutMs, 'timeoutMs', { min: 1 }) }) }
}

export function parseCheckRequest(value: unknown): CheckRequest {
  const { wish, task, agentKind, providerId, model, sessionId } = requireObject(value, 'request')
  const text = (given: unknown, name: string) => requireString(given, name, { allowEmpty: true, maxLength: 100_000 })
  return {
    wish: requireString(wish, 'wish', { maxLength: 10_000 }),
    task: text(task ?? '', 'task'),
    agentKind: requireEnum(agentKind, AGENT_KINDS, 'agentKind'),
    providerId: text(providerId ?? '', 'providerId') || null,
    model: text(model ?? '', 'model') || null,
    ...(sessionId !== undefined && { sessionId: requireString(sessionId, 'sessionId') }),
  }
}

/**
 * For workingDir and replaces, null and undefined both mean none.
 */
export function parseCheck(value: unknown): InstallCheck {
  const { name, script, workingDir, replaces } = requireObject(value, 'check')
  const folder = workingDir == null ? null : requireString(workingDir, 'workingDir')
  // A relative path would depend on the folder that the process happens to run in.
  if (folder && !path.isAbsolute(folder)) throwIpcError('INVALID_PARAMS', 'workingDir must be a whole path')
  return {
    name: requireString(name, 'name', { maxLength: 200 }),
    script: requireString(script, 'script', { maxLength: 100_000 }),
    workingDir: folder,
    replaces: replaces == null ? null : requireString(replaces, 'replaces', { maxLength: 10_000 }),
  }
}
