import type { Database } from 'better-sqlite3'
import { atomically } from '../atomically'
import type { NamedTransactions } from '../namedTransaction'
import { asRecord, expectId, expectString, expectTimestamp, nullableString, refuse } from '../transactionArguments'
import { MAX_CURSOR_CHARS } from './wechatArguments'

/** A binding epoch is one login of the user's WeChat. Messages, answers and files belong to theirs and go with it. */
export const WECHAT_EPOCH_TRANSACTIONS = {
  wechatActivateBindingEpoch: activateEpoch,
  wechatCloseBindingEpoch: closeEpoch,
  wechatUnbindCleanup: cleanUpEpoch,
} satisfies NamedTransactions

const ENDED = "('completed', 'interrupted', 'cancelled', 'expired', 'failed_terminal')"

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
    if (previousActiveEpoch !== expected) {
      return { activated: false, previousActiveEpoch, activeBindingEpoch: previousActiveEpoch }
    }
    connection.prepare('UPDATE wechat_sync_state SET is_active = 0, updated_at = ? WHERE is_active = 1').run(now)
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
    if (!changes) return { closed: false }
    connection
      .prepare(
        `UPDATE wechat_inbox SET status = iif(status IN ('pending', 'dispatching'), 'cancelled', 'interrupted'),
           lease_until = NULL, last_error_code = 'BINDING_CLOSED'
         WHERE binding_epoch = ? AND status IN ('pending', 'dispatching', 'accepted_running')`,
      )
      .run(bindingEpoch)
    releaseFiles(connection, bindingEpoch, now)
    return { closed: true }
  })
}

/** The caller deletes the files: those that no message of a session has taken over. */
function cleanUpEpoch(connection: Database, args: { readonly bindingEpoch: string }) {
  const bindingEpoch = expectId(asRecord(args, 'wechatUnbindCleanup args').bindingEpoch, 'bindingEpoch')
  return atomically(connection, () => {
    if (readActiveEpoch(connection) === bindingEpoch) refuse('active binding epoch must be closed first')
    const filePaths = connection
      .prepare<[string], string>(
        "SELECT abs_path FROM wechat_file_attachments WHERE binding_epoch = ? AND status <> 'promoted'",
      )
      .pluck()
      .all(bindingEpoch)
    // Its messages, answers and files go with it.
    connection.prepare('DELETE FROM wechat_sync_state WHERE binding_epoch = ?').run(bindingEpoch)
    return { filePaths }
  })
}

/** A file belongs to the session as soon as that has the message. Nobody needs those of other messages that are over. */
export function releaseFiles(connection: Database, bindingEpoch: string, now: number): void {
  connection
    .prepare(
      `UPDATE wechat_file_attachments SET status = 'promoted', promoted_at = ?
       WHERE binding_epoch = ? AND status = 'staged'
         AND EXISTS (SELECT 1 FROM im_replies WHERE client_id = task_id AND session_id <> '')`,
    )
    .run(now, bindingEpoch)
  connection
    .prepare(
      `UPDATE wechat_file_attachments SET status = 'released' WHERE binding_epoch = ? AND status = 'staged'
       AND task_id IN (SELECT id FROM wechat_inbox WHERE binding_epoch = ? AND status IN ${ENDED})`,
    )
    .run(bindingEpoch, bindingEpoch)
}
