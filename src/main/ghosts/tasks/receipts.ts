import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { OwnerWork } from '../../foundation/ownerWork'
import { repeatAfterLoss } from '../../localDb'

/** "reconciling": nobody works on it, and how it ended is not known. */
export type RequestStatus = 'running' | 'done' | 'failed' | 'cancelled' | 'reconciling'

/** What a plug-in has asked for: a task, by the id of its session, or a message to one, by its client id. */
export interface TaskRequest {
  readonly id: string
  readonly operation: 'create' | 'input'
  readonly taskId: string
  readonly status: RequestStatus
  readonly error?: string
  /** What the plug-in keeps with it. */
  readonly receipt?: JsonRecord
}

const STATUSES = ['running', 'done', 'failed', 'cancelled', 'reconciling'] as const

export const isTerminal = ({ status }: TaskRequest): boolean => status !== 'running' && status !== 'reconciling'

/** By them a session belongs to its plug-in. */
export function createTaskRequests({ db }: Pick<OwnerWork, 'db'>) {
  return {
    async find(ghostKey: string, id: string): Promise<TaskRequest | null> {
      const row = await db.queryOne<{ readonly operation: string; readonly payload: string }>(
        'SELECT operation, payload FROM plugin_task_requests WHERE id = ? AND plugin_id = ?',
        [id, ghostKey],
      )
      return row ? readRequest(id, row) : null
    },
    async add(ghostKey: string, { id, operation, ...payload }: TaskRequest): Promise<void> {
      const add = () =>
        db.exec('INSERT OR IGNORE INTO plugin_task_requests (id, plugin_id, operation, payload) VALUES (?, ?, ?, ?)', [
          ...[id, ghostKey, operation, JSON.stringify(payload)],
        ])
      await repeatAfterLoss(add)
    },
    /** What has ended stays as it ended. */
    async settle(id: string, status: RequestStatus, error?: string): Promise<void> {
      await db.exec(
        `UPDATE plugin_task_requests SET revision = revision + 1,
           payload = json_patch(payload, json_object('status', ?, 'error', ?))
         WHERE id = ? AND payload ->> '$.status' IN ('running', 'reconciling')`,
        [status, error ?? null, id],
      )
    },
    async removeAll(ghostKey: string): Promise<void> {
      await db.exec('DELETE FROM plugin_task_requests WHERE plugin_id = ?', [ghostKey])
    },
    async remove(id: string): Promise<void> {
      await db.exec("DELETE FROM plugin_task_requests WHERE id = ? OR payload ->> '$.taskId' = ?", [id, id])
    },
  }
}

function readRequest(id: string, { operation, payload }: { operation: string; payload: string }): TaskRequest {
  const { taskId, status, error, receipt } = parseJsonRecord(payload) ?? {}
  return {
    ...{ id, operation: operation === 'create' ? 'create' : 'input', taskId: typeof taskId === 'string' ? taskId : id },
    status: STATUSES.find((known) => known === status) ?? 'reconciling',
    ...(typeof error === 'string' && { error }),
    ...(isRecord(receipt) && { receipt }),
  }
}
