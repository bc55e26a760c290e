import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import Sqlite, { type Database } from 'better-sqlite3'
import { removeDatabaseFiles, timeStamp } from '../backups'
import { flushDirectory, flushFile } from '../databaseFiles'
import { closeQuietly, openWithPragmas } from '../dbConnection'
import { ordinaryTables } from '../soundness'
import { COPY_TMP_SUFFIX } from './legacyFiles'
import { legacyAnswerPath, legacyDatabasePath } from './legacyPaths'

/** What is done with whole databases, away from the host's event loop. */
export type LegacyDatabaseWork =
  | { readonly kind: 'copy'; readonly source: string; readonly target: string }
  | { readonly kind: 'join'; readonly target: string }

export const doLegacyDatabaseWork = (work: LegacyDatabaseWork): Promise<void> | void =>
  work.kind === 'copy' ? copyDbAtomic(work.source, work.target) : joinLegacyDatabase(work.target)

/** The earlier product may be running, and nothing that is there is replaced. */
async function copyDbAtomic(source: string, target: string): Promise<void> {
  if (fs.existsSync(target)) return
  const temporary = target + COPY_TMP_SUFFIX
  removeDatabaseFiles(temporary)
  const connection = new Sqlite(source, { readonly: true, fileMustExist: true })
  try {
    await connection.backup(temporary, { progress: () => 10_000 })
  } finally {
    connection.close()
  }
  fs.chmodSync(temporary, 0o600)
  flushFile(temporary)
  fs.renameSync(temporary, target)
  flushDirectory(path.dirname(target))
}

/** Of the schema, or of an index that each database has for itself. */
const NOT_JOINED = ['migration_meta', 'migration_history', 'messages_fts_rows', 'embedding_jobs', 'embedding_meta']

/**
 * The earlier database takes the place of the owner's, with all that the owner has made since. That is little, for it is
 * asked about at the first start. The owner's own stays beside it, as a backup does.
 */
function joinLegacyDatabase(target: string): void {
  const legacy = legacyDatabasePath(target)
  if (!fs.existsSync(legacy)) return
  if (fs.existsSync(target)) {
    const connection = openWithPragmas(legacy)
    try {
      addRows(connection, target)
      connection.pragma('wal_checkpoint(TRUNCATE)')
    } finally {
      closeQuietly(connection)
    }
    const own = new Sqlite(target)
    own.pragma('wal_checkpoint(TRUNCATE)')
    own.close()
    fs.copyFileSync(target, `${target}.bak.${timeStamp()}`, fs.constants.COPYFILE_FICLONE)
  }
  flushFile(legacy)
  // The app may have died before it noted that. Asked once more, the user would get the earlier state of his sessions again.
  atomicWriteFileSync(legacyAnswerPath(target), JSON.stringify({ version: 1, outcome: 'done' }))
  fs.renameSync(legacy, target)
  flushDirectory(path.dirname(target))
}

function addRows(connection: Database, from: string): void {
  connection.pragma('foreign_keys = OFF')
  connection.prepare('ATTACH ? AS since').run(from)
  const columnsOf = (schema: string, table: string) =>
    connection.prepare<[string, string], string>('SELECT name FROM pragma_table_info(?, ?)').pluck().all(table, schema)
  connection.transaction(() => {
    for (const table of ordinaryTables(connection).filter((name) => !NOT_JOINED.includes(name))) {
      const known = columnsOf('main', table)
      const columns = columnsOf('since', table).filter((name) => known.includes(name))
      if (!columns.length) continue
      const list = columns.map((name) => `"${name}"`).join(', ')
      connection.exec(`INSERT OR IGNORE INTO main."${table}" (${list}) SELECT ${list} FROM since."${table}"`)
    }
  })()
}
