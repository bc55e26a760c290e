import { setTimeout as delay } from 'node:timers/promises'
import { runAsBackgroundDbWork } from '../background'
import type { DbClient } from '../types'
import { LET_GO_KEY, type LetGo, readLetGo } from './removeTasks'

/** Each tells several subsystems, some of which start a program. */
const PAUSE_MS = 10
/** Who ends the app in the middle has to do no more of them again. */
const TASKS_AT_ONCE = 25

export interface LetGoSteps {
  /** What deleting a task does outside of the database. */
  readonly deleteTask: (taskId: string) => Promise<unknown>
  readonly removeAttachments: (paths: readonly string[]) => Promise<unknown>
}

/** Files, worktrees and savepoints of the removed tasks go as they do when the user deletes a task. */
export async function letGoOfRemovedTasks(db: DbClient, steps: LetGoSteps): Promise<void> {
  await runAsBackgroundDbWork(async () => {
    const row = await db.queryOne<{ value: string }>('SELECT value FROM migration_meta WHERE key = ?', [LET_GO_KEY])
    const left = readLetGo(row?.value)
    if (left.attachments.length) await steps.removeAttachments(left.attachments)
    for (let { taskIds } = left; taskIds.length; taskIds = taskIds.slice(TASKS_AT_ONCE)) {
      const value = JSON.stringify({ taskIds, attachments: [] } satisfies LetGo)
      await db.exec('UPDATE migration_meta SET value = ? WHERE key = ?', [value, LET_GO_KEY])
      for (const taskId of taskIds.slice(0, TASKS_AT_ONCE)) {
        await steps.deleteTask(taskId)
        await delay(PAUSE_MS)
      }
    }
    await db.exec('DELETE FROM migration_meta WHERE key = ?', [LET_GO_KEY])
  })
}
