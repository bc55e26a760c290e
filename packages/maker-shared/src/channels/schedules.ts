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

/** Work that starts by itself. */
export const scheduleChannels = {
  schedules: {
    list: request<() => readonly ScheduleRecord[]>('maker:schedule:list'),
    create: request<(schedule: ScheduleInput) => ScheduleRecord>('maker:schedule:create'),
    update: request<(id: string, schedule: ScheduleInput) => ScheduleRecord>('maker:schedule:update'),
    delete: request<(id: string) => void>('maker:schedule:delete'),
    pause: request<(id: string) => ScheduleRecord>('maker:schedule:pause'),
    resume: request<(id: string) => ScheduleRecord>('maker:schedule:resume'),
    /** Writes it into its project, for everybody who works on that. */
    share: request<(id: string) => void>('maker:schedule:share'),
    /** Answers the id of the run. */
    runNow: request<(id: string) => string>('maker:schedule:run-now'),
    /** The latest first. */
    listRuns: request<(id: string, limit?: number) => readonly ScheduleRunRecord[]>('maker:schedule:list-runs'),
    /** A schedule, or a run of it, is another one now. */
    onChanged: push<{ readonly scheduleId: string }>('maker:schedule:changed'),
    /** How a run went, for a user who may be elsewhere. */
    onNews: push<ScheduleNews>('maker:schedule:news'),
  },
}
