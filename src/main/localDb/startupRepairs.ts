import path from 'node:path'
import type { Database } from 'better-sqlite3'
import { hasTable } from './dbConnection'

/** Marks the sessions that live in a folder which the app made for them as dialogues. Answers how many it changed. */
export function repairManagedDialogueWorkspaceSessions(
  connection: Database,
  workspaceRoots: readonly string[],
): number {
  const columns = connection.prepare("SELECT name FROM pragma_table_info('sessions')").pluck().all()
  if (!['id', 'working_dir', 'workspace_kind'].every((name) => columns.includes(name))) return 0
  const candidates = connection
    .prepare(
      "SELECT id, working_dir AS workingDir FROM sessions WHERE workspace_kind IS NOT 'dialogue' AND working_dir IS NOT NULL",
    )
    .all() as { id: string; workingDir: string }[]
  const managed = candidates.filter(({ id, workingDir }) => isManagedWorkspaceOf(id, workingDir, workspaceRoots))
  if (!managed.length) return 0
  const mark = connection.prepare(
    "UPDATE sessions SET workspace_kind = 'dialogue' WHERE id = ? AND workspace_kind IS NOT 'dialogue'",
  )
  return connection.transaction(() => managed.reduce((changed, { id }) => changed + mark.run(id).changes, 0))()
}

/** Such a folder has the session's id as its name and stands in the folder of a day. */
function isManagedWorkspaceOf(sessionId: string, workingDir: string, roots: readonly string[]): boolean {
  const directory = path.resolve(workingDir)
  const dayDirectory = path.dirname(directory)
  return (
    path.basename(directory) === sessionId &&
    /\d/.test(path.basename(dayDirectory)) &&
    roots.some((root) => path.resolve(root) === path.dirname(dayDirectory))
  )
}

const OLD_DEFAULT_COLORS = ['red', 'orange', 'yellow', 'green', 'blue', 'purple', 'gray']

/** The tags that a new profile begins with, after the six colours. */
export const TASK_TAG_PRESETS = [
  { id: 'default:pink', name: 'Pink', color: 'pink' },
  { id: 'default:white', name: 'White', color: 'white' },
]

/** Replaces the gray tag by the presets as long as the user has neither changed nor used a tag. */
export function initializeTaskTagPresets(connection: Database): void {
  if (!hasTable(connection, 'task_tags') || !hasTable(connection, 'session_task_tags')) return
  connection.transaction(() => {
    const count = (sql: string, ...params: unknown[]) =>
      connection
        .prepare(sql)
        .pluck()
        .get(...params)
    const isUntouched = OLD_DEFAULT_COLORS.every((color, place) =>
      count(
        `SELECT count(*) FROM task_tags
         WHERE id = ? AND name = ? AND color = ? AND revision = 1 AND favorite_order = ? AND sort_order = ?`,
        `default:${color}`,
        color.charAt(0).toUpperCase() + color.slice(1),
        color,
        place,
        place,
      ),
    )
    const isUnused = count('SELECT count(*) FROM session_task_tags') === 0
    if (!isUntouched || !isUnused || count('SELECT count(*) FROM task_tags') !== OLD_DEFAULT_COLORS.length) return
    connection.prepare("DELETE FROM task_tags WHERE id = 'default:gray'").run()
    const insert = connection.prepare(
      'INSERT INTO task_tags (id, name, color, revision, favorite_order, sort_order) VALUES (?, ?, ?, 1, ?, ?)',
    )
    for (const [index, { id, name, color }] of TASK_TAG_PRESETS.entries()) {
      insert.run(id, name, color, OLD_DEFAULT_COLORS.length - 1 + index, OLD_DEFAULT_COLORS.length - 1 + index)
    }
  })()
}
