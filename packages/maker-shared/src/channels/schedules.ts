import type { AgentKind } from '../agentKinds'
import type { ScheduleInput, ScheduleRecord, ScheduleRunRecord } from '../schedules'
import { push, request } from './define'

export interface ScheduleNews {
  readonly scheduleId: string
  readonly name: string
  /** Null when it came to none. */
  readonly sessionId: string | null
  /** "asks": the agent wants the user to look. */
  readonly kind: 'done' | 'failed' | 'asks'
}

/** The schedules that a project brings along are other ones now. */
export interface ProjectScheduleNews {
  readonly workingDir: string
  readonly inserted: number
  readonly updated: number
  readonly deleted: number
  /** The project had none before. */
  readonly isFirstTime: boolean
}

/** What a small model writes a check for. */
export interface CheckRequest {
  /** In the user's words: when there is something to do. */
  readonly wish: string
  /** What the agent is asked at each run. */
  readonly task: string
  readonly agentKind: AgentKind
  readonly providerId: string | null
  readonly model: string | null
  /** The session in which all runs work, if there is one already. Its model counts. */
  readonly sessionId?: string
}

export interface WrittenCheck {
  readonly name: string
  readonly script: string
}

export interface InstallCheck extends WrittenCheck {
  readonly workingDir: string | null
  /** The command that ran the check until now. A script that was made the same way gives its place. */
  readonly replaces: string | null
}

/** Work that starts by itself. */
export const scheduleChannels = {
  schedules: {
    list: request<() => readonly ScheduleRecord[]>('maker:schedule:list'),
    create: request<(schedule: ScheduleInput) => ScheduleRecord>('maker:schedule:create'),
    update: request<(id: string, schedule: ScheduleInput) => ScheduleRecord>('maker:schedule:update'),
    delete: request<(id: string) => void>('maker:schedule:delete'),
    pause: request<(id: string) => ScheduleRecord>('maker:schedule:pause'),
    /** `seenAt` is the `updatedAt` of what the user agreed to. A paused one of a project begins only as it was seen. */
    resume: request<(id: string, seenAt?: number) => ScheduleRecord>('maker:schedule:resume'),
    /** Writes it into its project, for everybody who works on that. */
    share: request<(id: string) => void>('maker:schedule:share'),
    /** Answers the id of the run. */
    runNow: request<(id: string, seenAt?: number) => string>('maker:schedule:run-now'),
    /** The latest first. */
    listRuns: request<(id: string, limit?: number) => readonly ScheduleRunRecord[]>('maker:schedule:list-runs'),
    /** Nothing of the answer is stored or run: the user reads it first. */
    writeCheck: request<(request: CheckRequest) => WrittenCheck>('maker:schedule:write-check'),
    /** Answers the command that runs it. */
    installCheck: request<(check: InstallCheck) => string>('maker:schedule:install-check'),
    /** A schedule, or a run of it, is another one now. */
    onChanged: push<{ readonly scheduleId: string }>('maker:schedule:changed'),
    /** How a run went, for a user who may be elsewhere. */
    onNews: push<ScheduleNews>('maker:schedule:news'),
    onProjectNews: push<ProjectScheduleNews>('maker:schedule:project-reconciled'),
  },
}
