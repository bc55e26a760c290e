/*
 * Refuses to change or delete a host while a session that isn't deleted still refers to it. It
 * resolves without a value when the host is free and throws otherwise, so it must be awaited
 * before the change.
 */
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import { errorFacts } from './configErrors'

/**
 * The keys double as the action names that callers pass and the log shows.
 */
const REFUSALS = {
  修改: (id: string) => `host "${id}" 仍被远端会话引用 — 修改连接字段会重定向到新机器, 请先迁移这些会话, 或保留原配置`,
  删除: (id: string) => `host "${id}" 仍被远端会话引用 — 请先在设置中迁移这些会话, 或保留该 host`,
}

/** A session that goes on would find itself on another machine, or on none. Deleted ones only keep their row. */
export async function assertHostHasNoSessionReferences(
  hostId: string,
  action: keyof typeof REFUSALS,
  captureOwner: CaptureOwner,
  log: Logger,
): Promise<void> {
  let found: unknown
  try {
    found = await captureOwner().db.queryOne(
      `SELECT id FROM sessions WHERE remote_host_id = ? AND status != 'deleted' LIMIT 1`,
      [hostId],
    )
  } catch (error) {
    log.error('SSH host reference check failed', { hostId, action, ...errorFacts(error) })
    // A failed query counts as a refusal, since an unanswered question does not prove the host
    // free.
    throwIpcError('INTERNAL', 'Unable to verify whether this SSH host is in use. No changes were made; please retry.')
  }
  if (found) throwIpcError('PRECONDITION_FAILED', REFUSALS[action](hostId))
}
