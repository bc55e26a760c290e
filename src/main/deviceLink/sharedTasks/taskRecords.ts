import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { TaskDetail } from './taskService'

/** A session that is shared from this computer. */
export interface HostedTask {
  readonly detail: TaskDetail
  /** Guests whom the user has removed, of which the service doesn't know yet. */
  readonly removed: readonly string[]
}

interface Row {
  readonly id: string
  readonly snapshot: string | null
  readonly kind: 'authority' | 'local-close'
  readonly isDeleted: number
}

/** What has to hold although the app ends or the service can't be reached. */
export function createTaskRecords({ db }: Pick<OwnerWork, 'db'>) {
  const write = (sharedTaskId: string, sessionId: string, kind: Row['kind'], snapshot?: object) =>
    db.exec(
      `INSERT INTO shared_task_events (shared_task_id, session_id, revision, kind, terminal, snapshot, recorded_at)
       VALUES (?, ?, 0, ?, 0, ?, ?)
       ON CONFLICT (shared_task_id, kind, revision) DO UPDATE SET
         terminal = excluded.terminal, snapshot = excluded.snapshot, recorded_at = excluded.recorded_at`,
      [sharedTaskId, sessionId, kind, snapshot ? JSON.stringify(snapshot) : null, Date.now()],
    )
  return {
    /** `ended`: they are over, and the service doesn't know yet. */
    async read(): Promise<{ readonly open: readonly HostedTask[]; readonly ended: readonly string[] }> {
      const rows = await db.query<Row>(
        `SELECT shared_task_id AS id, snapshot, kind, status = 'deleted' AS isDeleted
         FROM shared_task_events JOIN sessions ON sessions.id = session_id WHERE terminal = 0`,
      )
      const ended = rows.filter(({ kind, isDeleted }) => kind === 'local-close' || isDeleted).map(({ id }) => id)
      const open = rows.flatMap(({ id, snapshot }) => {
        const task = ended.includes(id) ? undefined : parseJsonRecord(snapshot)
        return task ? (task as unknown as HostedTask) : []
      })
      return { open, ended: [...new Set(ended)] }
    },
    async keep(task: HostedTask): Promise<void> {
      const { sharedTaskId, sessionId } = task.detail
      await write(sharedTaskId, sessionId, 'authority', task)
    },
    /** From now on it is over, whatever the service says. */
    async end({ sharedTaskId, sessionId }: Pick<TaskDetail, 'sharedTaskId' | 'sessionId'>): Promise<void> {
      await write(sharedTaskId, sessionId, 'local-close')
    },
    /** The service knows, too. */
    async settle(sharedTaskId: string): Promise<void> {
      await db.exec('UPDATE shared_task_events SET terminal = 1, snapshot = NULL WHERE shared_task_id = ?', [
        sharedTaskId,
      ])
    },
  }
}
