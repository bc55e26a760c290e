import type { Database } from 'better-sqlite3'
import { atomically } from './atomically'
import type { NamedTransactions } from './namedTransaction'
import { asRecord, expectId, expectTimestamp } from './transactionArguments'

/** Smaller results stay: their text is worth more than the space. Well above the size of the record that replaces them. */
const COMPACTED_TOOL_RESULT_MIN_BYTES = 4096

export const TOOL_RESULT_TRANSACTIONS = {
  'toolResults.compactSession': compactSession,
} satisfies NamedTransactions

interface FinishedSession {
  readonly sessionId: string
  readonly now: number
}

/** Replaces the large tool results of a finished session by a note of their size. */
function compactSession(connection: Database, args: FinishedSession) {
  const given = asRecord(args, 'toolResults.compactSession args')
  const sessionId = expectId(given.sessionId, 'sessionId')
  const now = expectTimestamp(given.now, 'now')
  const large = `session_id = ? AND role = 'tool_result' AND octet_length(content) > ${COMPACTED_TOOL_RESULT_MIN_BYTES}`
  return atomically(connection, () => {
    const found = connection
      .prepare(
        `SELECT count(*) AS compactedRows, coalesce(sum(octet_length(content)), 0) AS originalBytes
         FROM messages WHERE ${large}`,
      )
      .get(sessionId)
    connection
      .prepare(
        `UPDATE messages SET content = json_object(
           'type', 'tool_result_compacted', 'version', 1, 'originalBytes', octet_length(content), 'compactedAt', CAST(? AS INTEGER)
         ) WHERE ${large}`,
      )
      .run(now, sessionId)
    return found
  })
}
