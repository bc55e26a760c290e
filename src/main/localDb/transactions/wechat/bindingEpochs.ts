/*
 * Switches the WeChat binding from one epoch to another, closes an epoch and deletes it. Every
 * epoch has a row in `wechat_sync_state`, and `is_active` marks the current one. Each transaction
 * checks its arguments before it enters `atomically`, where it compares and writes. An active
 * epoch has to be closed, or replaced by another, before it can be deleted.
 */
import type { Database } from 'better-sqlite3'
import { atomically } from '../atomically'
import type { NamedTransactions } from '../namedTransaction'
import { asRecord, expectId, expectString, expectTimestamp, nullableString, refuse } from '../transactionArguments'
import { MAX_CURSOR_CHARS } from './wechatArguments'

/** A binding epoch is one login of the user's WeChat. Messages and answers belong to theirs and go with it. */
export const WECHAT_EPOCH_TRANSACTIONS = {
  wechatActivateBindingEpoch: activateEpoch,
  wechatCloseBindingEpoch: closeEpoch,
  wechatUnbindCleanup: cleanUpEpoch,
} satisfies NamedTransactions

/**
 * Reads a single row, so it relies on `activateEpoch` to leave no second one active. No row
 * becomes null, which compares equal to an expected epoch of null.
 */
export const readActiveEpoch = (connection: Database): string | null =>
  connection.prepare<[], string>('SELECT binding_epoch FROM wechat_sync_state WHERE is_active = 1').pluck().get() ??
  null

interface Activation {
  readonly bindingEpoch: string
  readonly expectedActiveEpoch: string | null
  readonly initialCursor: string
  readonly now: number
}

/** Only from the epoch that the caller saw. One that is known goes on where it was. */
function activateEpoch(connection: Database, args: Activation) {
  const given = asRecord(args, 'wechatActivateBindingEpoch args')
  const bindingEpoch = expectId(given.bindingEpoch, 'bindingEpoch')
  const expected = nullableString(given.expectedActiveEpoch, 'expectedActiveEpoch')
  const initialCursor = expectString(given.initialCursor, 'initialCursor', MAX_CURSOR_CHARS)
  const now = expectTimestamp(given.now, 'now')
  return atomically(connection, () => {
    const previousActiveEpoch = readActiveEpoch(connection)
    // If the caller expects A but B is active, nothing is written, and the answer names B twice so
    // that the caller can decide anew.
    if (previousActiveEpoch !== expected) {
      return { activated: false, previousActiveEpoch, activeBindingEpoch: previousActiveEpoch }
    }
    // Before the insert, so that there are never two active epochs. It may be the same epoch,
    // which the next statement turns on again.
    connection.prepare('UPDATE wechat_sync_state SET is_active = 0, updated_at = ? WHERE is_active = 1').run(now)
    // On a conflict `sync_cursor` is left out on purpose: `initialCursor` counts only for a new
    // epoch, and a known one would otherwise lose its place.
    connection
      .prepare(
        `INSERT INTO wechat_sync_state (binding_epoch, is_active, sync_cursor, updated_at) VALUES (?, 1, ?, ?)
         ON CONFLICT (binding_epoch) DO UPDATE SET is_active = 1, last_error_code = NULL, updated_at = excluded.updated_at`,
      )
      .run(bindingEpoch, initialCursor, now)
    return { activated: true, previousActiveEpoch, activeBindingEpoch: bindingEpoch }
  })
}

/** What waits is cancelled, what runs is interrupted. Answers that are not sent yet stay as they are. */
function closeEpoch(
  connection: Database,
  args: { readonly bindingEpoch: string; readonly now: number },
): { readonly closed: boolean } {
  const given = asRecord(args, 'wechatCloseBindingEpoch args')
  const bindingEpoch = expectId(given.bindingEpoch, 'bindingEpoch')
  const now = expectTimestamp(given.now, 'now')
  return atomically(connection, () => {
    const { changes } = connection
      .prepare('UPDATE wechat_sync_state SET is_active = 0, updated_at = ? WHERE binding_epoch = ?')
      .run(now, bindingEpoch)
    // Only an unknown epoch ends here. One that is closed already matches as well and answers
    // true.
    if (!changes) return { closed: false }
    // `iif` sees the status from before the update, so 'accepted_running' becomes 'interrupted'.
    // Rows in any other status are not touched.
    connection
      .prepare(
        `UPDATE wechat_inbox SET status = iif(status IN ('pending', 'dispatching'), 'cancelled', 'interrupted'),
           lease_until = NULL, last_error_code = 'BINDING_CLOSED'
         WHERE binding_epoch = ? AND status IN ('pending', 'dispatching', 'accepted_running')`,
      )
      .run(bindingEpoch)
    return { closed: true }
  })
}

/** Its messages and answers go with it. */
function cleanUpEpoch(connection: Database, args: { readonly bindingEpoch: string }): void {
  const bindingEpoch = expectId(asRecord(args, 'wechatUnbindCleanup args').bindingEpoch, 'bindingEpoch')
  atomically(connection, () => {
    // `refuse` throws, so the delete is not reached. An unknown epoch passes and deletes nothing.
    if (readActiveEpoch(connection) === bindingEpoch) refuse('active binding epoch must be closed first')
    connection.prepare('DELETE FROM wechat_sync_state WHERE binding_epoch = ?').run(bindingEpoch)
  })
}
