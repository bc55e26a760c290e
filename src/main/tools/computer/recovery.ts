/*
 * Asks the driver about a window again once a call there has failed, and hands the answer back as
 * a plain record. Where pid and window_id are both numbers, the session's stored snapshot is
 * dropped first, so elementOf finds no old token there any more. The reading itself can't throw:
 * an error from the driver becomes a record with ok false and its message.
 */
import type { JsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import { isUnavailableWindowObservation, readDriverResult } from './outcome'
import type { WindowSnapshots } from './snapshots'
import type { CallDriver } from './types'

interface RecoveryRead {
  readonly ok: boolean
  readonly data: JsonRecord
}

interface RecoveryTarget {
  readonly pid?: unknown
  readonly window_id?: unknown
  readonly expect?: unknown
}

/** Few enough to read beside a failure. */
const MAX_ELEMENTS = 80

/** What an agent learns of a window after a call there has failed. */
export function createRecovery(call: CallDriver, snapshots: WindowSnapshots, sessionId: string) {
  async function readForRecovery(tool: string, args: JsonRecord): Promise<RecoveryRead> {
    try {
      const data = readDriverResult(await call(tool, args))
      return { ok: data.isError !== true, data }
    } catch (error) {
      return { ok: false, data: { message: errorText(error) } }
    }
  }

  return {
    /** The window may be another one by now: the agent chooses anew. */
    async rediscover({ pid, window_id }: RecoveryTarget): Promise<JsonRecord | undefined> {
      if (typeof pid !== 'number' || typeof window_id !== 'number') return undefined
      snapshots.invalidate(sessionId, pid, window_id)
      const discovery = await readForRecovery('list_windows', {})
      return {
        requested_target: { pid, window_id },
        discovery,
        target_selected: false,
        next_step: 'get_window_state',
      }
    },
    /** How the window looks now. */
    async readFreshState({ pid, window_id, expect }: RecoveryTarget): Promise<JsonRecord> {
      if (typeof pid !== 'number' || typeof window_id !== 'number') {
        // Without a full target there is no window to read. A known pid still narrows the list to
        // that program's windows.
        return { ...(await readForRecovery('list_windows', typeof pid === 'number' ? { pid } : {})) }
      }
      snapshots.invalidate(sessionId, pid, window_id)
      const target = { pid, window_id, include_screenshot: false }
      if (expect !== undefined) {
        return {
          ...(await readForRecovery('verify_state', { ...target, expect, timeout_ms: 1500, stable_samples: 2 })),
        }
      }
      const read = await readForRecovery('get_window_state', { ...target, max_elements: MAX_ELEMENTS })
      if (!read.ok) return { ...read }
      // The call may succeed while the window shows nothing usable. ok comes after the spread, so
      // it overrides the true from the read.
      if (isUnavailableWindowObservation(read.data, target)) return { ...read, ok: false }
      // This reading isn't recorded in snapshots, so elementOf can't resolve its tokens. That
      // takes a look of the agent's own.
      return { ...read, reusable_snapshot: false, next_step: 'get_window_state' }
    },
  }
}
