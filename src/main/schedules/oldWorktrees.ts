import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import { createLogger } from '../foundation/logger'
import type { SessionRecords } from '../sessions'
import type { ScheduleStore } from './scheduleStore'

/** A week of a daily schedule. Each worktree is a whole copy of the project. */
const KEPT_WORKTREES = 7

const log = createLogger('schedules')

interface OldWorktreesDeps {
  readonly records: Pick<SessionRecords, 'changeStatus'>
  readonly store: Pick<ScheduleStore, 'listOwnSessions'>
}

/**
 * Makes room for the worktree of the next run. With its session an old one is saved, whatever it holds, and it comes back
 * with it.
 */
export async function archiveOldWorktrees({ records, store }: OldWorktreesDeps, scheduleId: string): Promise<void> {
  try {
    const sessions = await store.listOwnSessions(scheduleId)
    const inWorktrees = sessions.filter(({ workingDir }) => managedWorktreePlace(workingDir))
    for (const { id } of inWorktrees.slice(KEPT_WORKTREES - 1)) await records.changeStatus(id, 'archived')
  } catch (error) {
    log.warn('old worktrees of a schedule stay', { scheduleId, error })
  }
}
