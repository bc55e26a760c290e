import fs from 'node:fs'
import path from 'node:path'
import { BRAND_IDENTITY } from '@marnu/maker-shared/brandIdentity'
import Sqlite from 'better-sqlite3'
import type { UsedConversations } from './types'

/**
 * Fails when a database can't be read, since it may name anything. Whatever keeps such ids elsewhere has to be added here:
 * the rest is removed.
 */
export function findUsedConversations(userDataDir: string): UsedConversations {
  const sessionIds: string[] = []
  const sdkSessionIds: string[] = []
  const names = fs.readdirSync(userDataDir).filter((name) => name.startsWith(`${BRAND_IDENTITY.dbFilePrefix}-`))
  // One from an earlier version waits for the next start.
  for (const name of names.filter((file) => /\.db(?:\.legacy)?$/.test(file))) {
    const connection = new Sqlite(path.join(userDataDir, name), { readonly: true, fileMustExist: true })
    const column = (sql: string) => connection.prepare<[], string>(sql).pluck().all()
    try {
      // As it was at one moment: a conversation moves from the session to the line at which its agent left.
      connection.exec('BEGIN')
      sessionIds.push(...column("SELECT id FROM sessions WHERE status <> 'deleted'"))
      sdkSessionIds.push(
        ...column("SELECT sdk_session_id FROM sessions WHERE status <> 'deleted' AND sdk_session_id IS NOT NULL"),
        ...column(
          `SELECT line.content ->> 'fromSdkSessionId' FROM sessions
           JOIN messages AS line ON line.session_id = sessions.id AND line.role = 'agent_switch'
           WHERE sessions.status <> 'deleted'
             AND iif(json_valid(line.content), line.content ->> 'fromSdkSessionId', NULL) IS NOT NULL`,
        ),
      )
    } finally {
      connection.close()
    }
  }
  return { sessionIds, sdkSessionIds, isComplete: !names.some((name) => name.includes('.db.corrupt-')) }
}
