import type { AgentKind } from './agentKinds'
import type { SpendingSum } from './channels/spending'
import { nextCronTime, parseCron, wallClock } from './cron'

/** A check that runs before each run: only when it succeeds there is something to do. */
export interface PreRunHook {
  readonly command: string
  readonly timeoutMs?: number
}

/** What starts a schedule. Whoever adds one is led by the compiler to the rest. */
export type ScheduleTrigger =
  /** Five fields, on the clock of the schedule's time zone. */
  | { readonly kind: 'cron'; readonly cronExpr: string }
  | { readonly kind: 'interval'; readonly intervalMs: number }
  /** Only the user starts it. */
  | { readonly kind: 'manual' }

/** For where there has to be a time. */
export const USUAL_CRON = '0 9 * * *'

/** How rows and the files of projects keep a trigger: each kind in a field of its own. */
export interface TriggerFields {
  readonly manual: boolean
  readonly intervalMs: number | null
  readonly cronExpr: string | null
}

export function toTriggerFields(trigger: ScheduleTrigger): TriggerFields {
  const none: TriggerFields = { manual: false, intervalMs: null, cronExpr: null }
  switch (trigger.kind) {
    case 'cron':
      return { ...none, cronExpr: trigger.cronExpr }
    case 'interval':
      return { ...none, intervalMs: trigger.intervalMs }
    case 'manual':
      return { ...none, manual: true }
  }
}

type GivenFields = { readonly [Name in keyof TriggerFields]?: TriggerFields[Name] | null | undefined }

export function fromTriggerFields({ manual, intervalMs, cronExpr }: GivenFields): ScheduleTrigger {
  if (manual) return { kind: 'manual' }
  return intervalMs ? { kind: 'interval', intervalMs } : { kind: 'cron', cronExpr: (cronExpr ?? USUAL_CRON).trim() }
}

/** What the user sets. */
export interface ScheduleInput {
  readonly name: string
  /** What the agent is asked; empty for a script. */
  readonly prompt: string
  readonly trigger: ScheduleTrigger
  readonly timezone: string
  /** Without this it runs once. */
  readonly recurring: boolean
  readonly agentKind: AgentKind
  readonly model: string | null
  readonly providerId: string | null
  readonly effort: string | null
  readonly fastMode: boolean
  readonly workspaceKind: 'project' | 'dialogue'
  readonly workingDir: string | null
  /** Each new session works in a worktree of its own. */
  readonly useWorktree: boolean
  /** Each run goes into this session. */
  readonly targetSessionId: string | null
  /** The first run makes a session, which the others go on with. */
  readonly persistentSession: boolean
  readonly preRunHook: PreRunHook | null
  /** The desktop tells of its runs while the user is elsewhere. */
  readonly notifyDesktop: boolean
  /** So does the owner's bot in Feishu, with what came of them. */
  readonly notifyFeishu: boolean
  readonly notifyWecomGroup: boolean
  /** A run that ends well is told of only when its agent asks for that. */
  readonly silentWhenIdle: boolean
  readonly executionMode: 'agent' | 'script'
  readonly scriptConfig: { readonly command: string; readonly timeoutMs?: number } | null
}

export type ScheduleStatus = 'active' | 'paused' | 'expired'

export interface ScheduleRecord extends ScheduleInput {
  readonly id: string
  /** Its name in the file of the project that brings it along. */
  readonly projectConfigId: string | null
  readonly status: ScheduleStatus
  /** Null while it runs, and when it doesn't run again. */
  readonly nextFireAt: number | null
  readonly lastFiredAt: number | null
  readonly createdAt: number
  readonly updatedAt: number
}

export type ScheduleRunStatus = 'running' | 'success' | 'failed' | 'aborted' | 'interrupted' | 'skipped'

export interface ScheduleRunRecord {
  readonly id: string
  readonly scheduleId: string
  readonly sessionId: string | null
  readonly firedAt: number
  readonly finishedAt: number | null
  readonly status: ScheduleRunStatus
  readonly errorMsg: string | null
  readonly resultText: string | null
  /** What its agent has used, with one entry per price. */
  readonly spending: readonly SpendingSum[]
}

/** When it runs next; null when it doesn't. Throws for a wrong expression. */
export function nextFireAt(
  { trigger, timezone }: Pick<ScheduleInput, 'trigger' | 'timezone'>,
  after: number,
): number | null {
  switch (trigger.kind) {
    case 'manual':
      return null
    case 'interval':
      return after + trigger.intervalMs
    case 'cron':
      return nextCronFire(trigger.cronExpr, after, timezone)
  }
}

function nextCronFire(cronExpr: string, after: number, timezone: string): number | null {
  const cron = parseCron(cronExpr)
  const [day] = cron.dayOfMonth
  const isMonthly =
    cron.dayOfMonth.length === 1 && !cron.dowRestricted && cron.month.length === 12 && day !== undefined && day > 28
  return isMonthly ? nextMonthlyFire(cron, day, after, timezone) : nextCronTime(cron, after, timezone)
}

/** On the last day of months that are too short for it. */
function nextMonthlyFire(
  cron: ReturnType<typeof parseCron>,
  day: number,
  after: number,
  timeZone: string,
): number | null {
  const { y, mo } = wallClock(after, timeZone)
  for (let count = 0; count < 13; count++) {
    const month = new Date(Date.UTC(y, mo - 1 + count))
    const length = new Date(Date.UTC(month.getUTCFullYear(), month.getUTCMonth() + 1, 0)).getUTCDate()
    const dayOfMonth = [Math.min(day, length)]
    const time = nextCronTime({ ...cron, dayOfMonth, month: [month.getUTCMonth() + 1] }, after, timeZone)
    if (time !== null && wallClock(time, timeZone).y === month.getUTCFullYear()) return time
  }
  return null
}

/** Throws with a text for whoever sets it. */
export function validateSchedule(schedule: ScheduleInput): void {
  const { prompt, executionMode, scriptConfig, workspaceKind, workingDir, persistentSession, useWorktree } = schedule
  if (!schedule.name.trim()) throw new Error('a schedule needs a name')
  const { trigger } = schedule
  const isDue = nextFireAt(schedule, Date.now()) !== null
  if (trigger.kind === 'cron' && !isDue) throw new Error(`invalid schedule: "${trigger.cronExpr}" never comes due`)
  if (executionMode === 'agent') {
    if (!prompt.trim()) throw new Error('invalid schedule: prompt is required for agent execution mode')
    if (useWorktree && !workingDir?.trim()) throw new Error('invalid schedule: a worktree needs a project folder')
    return
  }
  if (!scriptConfig?.command.trim()) throw new Error('script execution requires a non-empty command')
  if (workspaceKind !== 'project' || !workingDir?.trim()) {
    throw new Error('script execution requires a local project workspace')
  }
  if (persistentSession || useWorktree)
    throw new Error('script execution does not support worktrees or persistent sessions')
}
