import type { OwnerWork } from '../../foundation/ownerWork'

/** Looks without loading anything of it. */
export const hasSharedTasks = async ({ db }: Pick<OwnerWork, 'db'>): Promise<boolean> =>
  (await db.queryOne('SELECT 1 FROM shared_task_events WHERE terminal = 0')) !== undefined
