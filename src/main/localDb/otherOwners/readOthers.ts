import fs from 'node:fs'
import path from 'node:path'
import Sqlite, { type Database } from 'better-sqlite3'

export interface OthersRequest {
  /** The databases of the owners who are not active. */
  readonly databases: readonly string[]
  /** Names of attached files, where it is about them. */
  readonly attachments?: readonly string[]
  /** Where what was written and not sent yet may name them, too. */
  readonly draftFolders?: readonly string[]
}

export interface SessionOfOther {
  readonly id: string
  readonly status: string
  readonly workingDir: string | null
}

/** The sessions that are there on this computer. Fails when a database can't be read, since it may have any. */
export const readSessionsOfOthers = ({ databases }: OthersRequest): SessionOfOther[] =>
  databases.flatMap((file) =>
    reading(file, (connection) =>
      connection
        .prepare<[], SessionOfOther>(
          `SELECT id, status, working_dir AS workingDir FROM sessions
           WHERE status <> 'deleted' AND remote_host_id IS NULL`,
        )
        .all(),
    ),
  )

/** Those of the files that a message, one that waits, or a draft names. */
export function findAttachmentsOfOthers({ databases, attachments = [], draftFolders = [] }: OthersRequest): string[] {
  const left = new Set(attachments)
  const note = (text: string) => {
    for (const name of left) if (text.includes(name)) left.delete(name)
  }
  for (const folder of draftFolders) {
    for (const name of fs.readdirSync(folder)) note(fs.readFileSync(path.join(folder, name), 'utf8'))
  }
  for (const file of databases) {
    if (!left.size) break
    reading(file, (connection) => {
      const texts = connection.prepare<[], string>(
        `SELECT payload FROM agent_input_queue_snapshots
         WHERE session_id NOT IN (SELECT id FROM sessions WHERE status = 'deleted')
         UNION ALL SELECT content FROM messages JOIN sessions ON sessions.id = session_id
         WHERE role = 'user' AND status <> 'deleted' AND content LIKE '%"path"%'`,
      )
      for (const text of texts.pluck().iterate()) note(text)
    })
  }
  return attachments.filter((name) => !left.has(name))
}

function reading<T>(file: string, read: (connection: Database) => T): T {
  const connection = new Sqlite(file, { readonly: true, fileMustExist: true })
  try {
    connection.exec('BEGIN')
    return read(connection)
  } finally {
    connection.close()
  }
}
