import { isAgentKind } from '@marnu/maker-shared/agentKinds'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import type { ScheduleInput, ScheduleRecord } from '@marnu/maker-shared/schedules'

export type Row = Readonly<Record<string, string | number | null>>

export const COLUMNS = `id, name, prompt, cron_expr, timezone, recurring, manual, interval_ms, agent_kind, model, provider_id, effort,
  fast_mode, workspace_kind, working_dir, use_worktree, target_session_id, persistent_session, pre_run_hook,
  notify_desktop, silent_when_idle, execution_mode, script_config, project_config_id, status, next_fire_at, last_fired_at, created_at, updated_at`

export function valuesOf(schedule: ScheduleInput) {
  const { preRunHook, scriptConfig } = schedule
  return {
    name: schedule.name.trim(),
    prompt: schedule.prompt,
    cron_expr: schedule.cronExpr.trim(),
    timezone: schedule.timezone,
    recurring: Number(schedule.recurring),
    manual: Number(schedule.manual),
    interval_ms: schedule.intervalMs,
    agent_kind: schedule.agentKind,
    model: schedule.model,
    provider_id: schedule.providerId,
    effort: schedule.effort,
    fast_mode: Number(schedule.fastMode),
    workspace_kind: schedule.workspaceKind,
    working_dir: schedule.workingDir,
    use_worktree: Number(schedule.useWorktree),
    target_session_id: schedule.targetSessionId,
    persistent_session: Number(schedule.persistentSession),
    pre_run_hook: preRunHook && JSON.stringify(preRunHook),
    notify_desktop: Number(schedule.notifyDesktop),
    silent_when_idle: Number(schedule.silentWhenIdle),
    execution_mode: schedule.executionMode,
    script_config: scriptConfig && JSON.stringify({ capabilities: [], ...scriptConfig }),
  }
}

export function toSchedule(row: Row): ScheduleRecord {
  const text = (name: string) => textOf(row[name]) ?? null
  const number = (name: string) => (typeof row[name] === 'number' ? row[name] : null)
  const agentKind = text('agent_kind')
  return {
    id: String(row.id),
    name: String(row.name),
    prompt: text('prompt') ?? '',
    cronExpr: String(row.cron_expr),
    timezone: String(row.timezone),
    recurring: row.recurring !== 0,
    manual: row.manual === 1,
    intervalMs: number('interval_ms'),
    agentKind: isAgentKind(agentKind) ? agentKind : 'claude-code',
    model: text('model'),
    providerId: text('provider_id'),
    effort: text('effort'),
    fastMode: row.fast_mode === 1,
    workspaceKind: row.workspace_kind === 'dialogue' ? 'dialogue' : 'project',
    workingDir: text('working_dir'),
    useWorktree: row.use_worktree === 1,
    targetSessionId: text('target_session_id'),
    persistentSession: row.persistent_session === 1,
    preRunHook: readCommand(row.pre_run_hook),
    notifyDesktop: row.notify_desktop !== 0,
    silentWhenIdle: row.silent_when_idle === 1,
    executionMode: row.execution_mode === 'script' ? 'script' : 'agent',
    scriptConfig: readCommand(row.script_config),
    projectConfigId: text('project_config_id'),
    status: row.status === 'paused' || row.status === 'expired' ? row.status : 'active',
    nextFireAt: number('next_fire_at'),
    lastFiredAt: number('last_fired_at'),
    createdAt: Number(row.created_at),
    updatedAt: Number(row.updated_at),
  }
}

function readCommand(value: string | number | null | undefined) {
  const { command, timeoutMs } = parseJsonRecord(textOf(value)) ?? {}
  if (typeof command !== 'string' || !command.trim()) return null
  const isLimited = typeof timeoutMs === 'number' && timeoutMs > 0 && Number.isFinite(timeoutMs)
  return { command, ...(isLimited && { timeoutMs: Math.floor(timeoutMs) }) }
}
