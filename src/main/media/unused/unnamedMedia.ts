import fs from 'node:fs'
import path from 'node:path'
import { BRAND_IDENTITY } from '@marnu/maker-shared/brandIdentity'
import { MEDIA_STORE_FOLDERS } from '@marnu/maker-shared/mediaAddress'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import Sqlite, { type Database } from 'better-sqlite3'
import { errorCode } from '../../foundation/errorCode'

export interface UnnamedMediaRequest {
  readonly userDataDir: string
  /** The file that names the backups in other folders. */
  readonly backupIndex: string
  readonly hashes: readonly string[]
}

/** Stands in every address and in every path of a stored file. */
const STORE = MEDIA_STORE_FOLDERS[0]
const HASH_CHARS = 64
const SIDECARS = ['-wal', '-shm']

/**
 * Those of the hashes that nothing names any more: no message of any owner, rewound ones included, nothing else in a
 * database or in one of its backups, no draft. Only what belongs to a deleted session doesn't count. Fails when
 * something can't be read, since it may name any of them.
 */
export function findUnnamedMedia({ userDataDir, backupIndex, hashes }: UnnamedMediaRequest): string[] {
  const left = new Set(hashes)
  const note = (text: string) => {
    for (const [digits] of text.matchAll(/[\da-f]+/g)) {
      // What stands before the hash can look like a part of it.
      for (let end = HASH_CHARS; end <= digits.length; end++) left.delete(digits.slice(end - HASH_CHARS, end))
    }
  }
  for (const file of ownerFiles(userDataDir)) {
    const text = readText(file)
    if (text.includes(STORE)) note(text)
  }
  for (const file of databases(userDataDir, backupIndex)) {
    if (left.size) readDatabase(file, note)
  }
  return [...left]
}

/** Folders of the plug-ins, beside what else an owner has. The database holds which media belong to them. */
const OF_PLUGINS = /^(?:ghost-.*|marnu-brain|libraries|library-staging)$/

function ownerFiles(userDataDir: string): string[] {
  const folder = path.join(userDataDir, 'owners')
  if (!fs.existsSync(folder)) return []
  const look = (at: string, depth: number): string[] =>
    fs.readdirSync(at, { withFileTypes: true }).flatMap((entry) => {
      const place = path.join(at, entry.name)
      if (entry.isDirectory()) return depth === 1 && OF_PLUGINS.test(entry.name) ? [] : look(place, depth + 1)
      return entry.isFile() && entry.name.endsWith('.json') ? [place] : []
    })
  return look(folder, 0)
}

function readText(file: string): string {
  try {
    return fs.readFileSync(file, 'utf8')
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return '' // drafts come and go
    throw error
  }
}

/** The databases of all owners with their backups, the live ones first. */
function databases(userDataDir: string, backupIndex: string): string[] {
  const kinds = String.raw`\.(?:bak\.[^.]+|recovered|slimming-backup|legacy)`
  const name = new RegExp(`^${BRAND_IDENTITY.dbFilePrefix}-.+\\.db(?:${kinds})?$`)
  const beside = fs.readdirSync(userDataDir).filter((file) => name.test(file))
  const all = beside.sort((a, b) => a.length - b.length).map((file) => path.join(userDataDir, file))
  return [...new Set([...all, ...backupsElsewhere(backupIndex)])]
}

/** Those that the user has put into a folder of their own. Whether one is gone can't be told while its disk is away. */
function backupsElsewhere(backupIndex: string): string[] {
  const index = parseJsonRecord(readText(backupIndex))
  const owners = isRecord(index?.owners) ? Object.values(index.owners) : []
  const backups = owners.flatMap((owner) => (isRecord(owner) ? String(owner.currentPath) : []))
  return backups.filter((file) => {
    if (!fs.existsSync(path.dirname(file))) throw new Error(`the folder of a backup is out of reach: ${file}`)
    return fs.existsSync(file)
  })
}

function readDatabase(file: string, note: (text: string) => void): void {
  const present = SIDECARS.filter((suffix) => fs.existsSync(file + suffix))
  const connection = new Sqlite(file, { readonly: true, fileMustExist: true })
  try {
    // Everything as it was at one moment: an input moves from the queue to the messages.
    connection.exec('BEGIN')
    for (const table of tablesOf(connection)) readTable(connection, table, note)
  } finally {
    connection.close()
    // A backup is one file, and is removed as one.
    if (!file.endsWith('.db')) {
      for (const suffix of SIDECARS) if (!present.includes(suffix)) fs.rmSync(file + suffix, { force: true })
    }
  }
}

/** Without the search index, which holds nothing of its own. */
const tablesOf = (connection: Database): string[] =>
  connection
    .prepare<[], string>("SELECT name FROM pragma_table_list WHERE schema = 'main' AND type = 'table'")
    .pluck()
    .all()

function readTable(connection: Database, table: string, note: (text: string) => void): void {
  const columns = connection
    .prepare<[string], string>("SELECT name FROM pragma_table_info(?) WHERE upper(type) = 'TEXT'")
    .pluck()
    .all(table)
  if (!columns.length || table === 'media_blobs') return
  const quoted = columns.map((column) => `"${column}"`)
  const condition =
    table === 'media_refs' ? 'true' : quoted.map((column) => `instr(${column}, '${STORE}') > 0`).join(' OR ')
  const isLasting =
    table === 'messages' ? "session_id NOT IN (SELECT id FROM sessions WHERE status = 'deleted')" : 'true'
  const rows = connection.prepare(`SELECT ${quoted.join(', ')} FROM "${table}" WHERE (${condition}) AND ${isLasting}`)
  for (const values of rows.raw().iterate() as Iterable<readonly unknown[]>) {
    for (const value of values) if (typeof value === 'string') note(value)
  }
}
