/*
 * Reads which columns the sessions table has and builds a SELECT to fit, with NULL for what the
 * layout lacks, so each row has the same shape.
 */
import type { Database } from 'better-sqlite3'
import type { WorktreeReference } from './types'

/** The sessions that may own a worktree on this machine, also from a database of an older layout. */
export function readWorktreeReferences(connection: Database): WorktreeReference[] {
  const columns = new Set(
    connection.prepare("SELECT name FROM pragma_table_info('sessions')").pluck().all() as string[],
  )
  const has = (name: string) => columns.has(name)
  // A layout with remote_host_id must also have source, and one with source must have
  // worktree_path. A missing table yields no columns and is refused here as well.
  const known =
    ['id', 'status', 'working_dir'].every(has) &&
    (!has('source') || has('worktree_path')) &&
    (!has('remote_host_id') || has('source'))
  if (!known) throw new Error('unsupported task reference schema')
  const statement = `SELECT id, ${has('remote_host_id') ? 'status' : 'NULL'} AS status,
    ${has('source') ? 'source' : 'NULL'} AS source, working_dir AS workingDir,
    ${has('worktree_path') ? 'worktree_path' : 'NULL'} AS worktreePath
    FROM sessions ${has('remote_host_id') ? 'WHERE remote_host_id IS NULL' : ''}`
  return connection.prepare(statement).all() as WorktreeReference[]
}
