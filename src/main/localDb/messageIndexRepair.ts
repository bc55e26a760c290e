import type { Database } from 'better-sqlite3'
import { errorCode, errorText } from '../foundation/errorCode'
import { isDamageCode, type Report } from './databaseFiles'
import { hasTable } from './dbConnection'
import { createMessagesFtsPersistentTriggers, installCjkSegTempTriggers, rebuildFts } from './search'

/** Builds the message index anew when its content is damaged. Answers whether it was. */
export function repairDamagedSearchIndex(connection: Database, report: Report): boolean {
  if (!hasTable(connection, 'messages_fts')) return false
  try {
    connection.exec("INSERT INTO messages_fts (messages_fts) VALUES ('integrity-check')")
    return false
  } catch (error) {
    if (!isDamageCode(errorCode(error))) throw error
    report('warn', { event: 'localDb.searchIndexDamaged', error: errorText(error) })
    repairMessagesFtsRows(connection)
    return true
  }
}

/** Builds the message index anew. Nothing of a broken one is trusted: it may have missed any change since it broke. */
export function repairMessagesFtsRows(connection: Database): void {
  connection.transaction(() => {
    for (const event of ['insert', 'delete', 'update']) {
      connection.exec(`DROP TRIGGER IF EXISTS main.messages_fts_${event}`)
    }
    connection.exec(`
      DROP TABLE IF EXISTS messages_fts_rows;
      CREATE TABLE messages_fts_rows (fts_rowid INTEGER PRIMARY KEY, message_id TEXT NOT NULL);
      CREATE UNIQUE INDEX messages_fts_rows_message_idx ON messages_fts_rows (message_id);
    `)
    if (!hasTable(connection, 'messages')) return
    rebuildFts(connection)
    createMessagesFtsPersistentTriggers(connection)
    installCjkSegTempTriggers(connection)
  })()
}
