/*
 * Translates between a schedule as the rest of the program handles it and its row in the database.
 * One table pairs a writer and a reader for each setting; valuesOf merges what the writers give
 * into one set of columns, and toSchedule runs the readers and adds what the user doesn't set,
 * such as status and run times. Readers replace most missing or unknown values with a default
 * instead of throwing.
 */
import { isAgentKind } from '@marnu/maker-shared/agentKinds'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import {
  fromTriggerFields,
  type ScheduleInput,
  type ScheduleRecord,
  type ScheduleTrigger,
  toTriggerFields,
  USUAL_CRON,
} from '@marnu/maker-shared/schedules'

type Value = string | number | null
export type Row = Readonly<Record<string, Value>>

interface Field<T> {
  /** The columns in which it lies. */
  write(value: T): Row
  read(row: Row): T
}

const text = (row: Row, column: string) => textOf(row[column]) ?? null
/**
 * A number stored as text counts as none: '5' gives null, not 5.
 */
const number = (row: Row, column: string) => (typeof row[column] === 'number' ? row[column] : null)

const textField = (column: string): Field<string> => ({
  write: (value) => ({ [column]: value }),
  read: (row) => text(row, column) ?? '',
})
const optionalText = (column: string): Field<string | null> => ({
  write: (value) => ({ [column]: value }),
  read: (row) => text(row, column),
})
/**
 * The usual value wins unless the column holds the exact opposite: with usual true, only 0 reads
 * as false, so null is true; otherwise only 1 reads as true.
 */
const flag = (column: string, usual = false): Field<boolean> => ({
  write: (value) => ({ [column]: Number(value) }),
  read: (row) => (usual ? row[column] !== 0 : row[column] === 1),
})

/** How each thing that the user sets is stored: written and read by this one table. */
const FIELDS: { readonly [Name in keyof ScheduleInput]: Field<ScheduleInput[Name]> } = {
  name: { ...textField('name'), write: (name) => ({ name: name.trim() }) },
  prompt: textField('prompt'),
  trigger: { write: writeTrigger, read: readTrigger },
  timezone: textField('timezone'),
  recurring: flag('recurring', true),
  agentKind: {
    write: (kind) => ({ agent_kind: kind }),
    read: ({ agent_kind: kind }) => (isAgentKind(kind) ? kind : 'claude-code'),
  },
  model: optionalText('model'),
  providerId: optionalText('provider_id'),
  effort: optionalText('effort'),
  fastMode: flag('fast_mode'),
  workspaceKind: {
    write: (kind) => ({ workspace_kind: kind }),
    read: ({ workspace_kind: kind }) => (kind === 'dialogue' ? 'dialogue' : 'project'),
  },
  workingDir: optionalText('working_dir'),
  useWorktree: flag('use_worktree'),
  targetSessionId: optionalText('target_session_id'),
  persistentSession: flag('persistent_session'),
  preRunHook: {
    // Null stays null in the column instead of becoming the text 'null'.
    write: (hook) => ({ pre_run_hook: hook && JSON.stringify(hook) }),
    // The store keeps a scripts mark in this same JSON. It is dropped here, so a written hook
    // lacks it, and the store's update carries it over when the command is the same.
    read: (row) => readCommand(row.pre_run_hook),
  },
  notifyDesktop: flag('notify_desktop', true),
  notifyFeishu: flag('notify_feishu'),
  notifyWecomGroup: flag('notify_wecom_group'),
  silentWhenIdle: flag('silent_when_idle'),
  executionMode: {
    write: (mode) => ({ execution_mode: mode }),
    read: ({ execution_mode: mode }) => (mode === 'script' ? 'script' : 'agent'),
  },
  scriptConfig: {
    // The empty list stands only where the script brings no capabilities of its own, since the
    // later spread wins.
    write: (script) => ({ script_config: script && JSON.stringify({ capabilities: [], ...script }) }),
    read: (row) => readCommand(row.script_config),
  },
}

/** Statements ask for these columns, too. */
function writeTrigger(trigger: ScheduleTrigger): Row {
  const { manual, intervalMs, cronExpr } = toTriggerFields(trigger)
  return { manual: Number(manual), interval_ms: intervalMs, cron_expr: cronExpr ?? USUAL_CRON }
}

function readTrigger(row: Row): ScheduleTrigger {
  const [manual, intervalMs, cronExpr] = [row.manual === 1, number(row, 'interval_ms'), String(row.cron_expr)]
  return fromTriggerFields({ manual, intervalMs, cronExpr })
}

/**
 * The keys become column names in the store's statements. Status and next_fire_at are left out, so
 * saving settings alone doesn't touch the plan.
 */
export function valuesOf(schedule: ScheduleInput): Row {
  const names = Object.keys(FIELDS) as (keyof ScheduleInput)[]
  // The type parameter ties a field to the value of the same name; a plain union of names would
  // not type-check.
  const write = <Name extends keyof ScheduleInput>(name: Name) => FIELDS[name].write(schedule[name])
  return Object.assign({}, ...names.map(write))
}

export function toSchedule(row: Row): ScheduleRecord {
  const fields = Object.entries(FIELDS).map(([name, field]) => [name, field.read(row)])
  // An unknown status counts as active.
  return {
    ...(Object.fromEntries(fields) as ScheduleInput),
    id: String(row.id),
    projectConfigId: text(row, 'project_config_id'),
    status: row.status === 'paused' || row.status === 'expired' ? row.status : 'active',
    nextFireAt: number(row, 'next_fire_at'),
    lastFiredAt: number(row, 'last_fired_at'),
    createdAt: Number(row.created_at),
    updatedAt: Number(row.updated_at),
  }
}

/**
 * Gives null for broken JSON or a blank command. Other keys are dropped, and a timeout of 1500.9
 * becomes 1500, while 0 or '1500' leaves timeoutMs out altogether.
 */
function readCommand(value: Value | undefined) {
  const { command, timeoutMs } = parseJsonRecord(textOf(value)) ?? {}
  if (typeof command !== 'string' || !command.trim()) return null
  const isLimited = typeof timeoutMs === 'number' && timeoutMs > 0 && Number.isFinite(timeoutMs)
  return { command, ...(isLimited && { timeoutMs: Math.floor(timeoutMs) }) }
}
