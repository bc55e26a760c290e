import type { DbClient } from '../types'

/**
 * Begins the key under which an adopted database notes a session whose agent's conversation the local owner goes on with
 * as well.
 */
export const ADOPTED_CONVERSATION = 'adopted-conversation.'

/** The agent's own id of the conversation that came with the session; undefined once the session has one to itself. */
export async function findAdoptedConversation(db: DbClient, sessionId: string): Promise<string | undefined> {
  const sql = 'SELECT value FROM migration_meta WHERE key = ?'
  return (await db.queryOne<{ value: string }>(sql, [ADOPTED_CONVERSATION + sessionId]))?.value
}

export async function forgetAdoptedConversation(db: DbClient, sessionId: string): Promise<void> {
  await db.exec('DELETE FROM migration_meta WHERE key = ?', [ADOPTED_CONVERSATION + sessionId])
}
