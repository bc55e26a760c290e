import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { baseName } from '@marnu/maker-shared/paths'
import type { CaptureOwner } from '../../../foundation/ownerWork'
import { IS_LISTED } from '../../../sessions'

export interface OfferedSession {
  readonly id: string
  readonly title: string
  /** Empty for a session without a project. */
  readonly project: string
}

interface SessionColumns {
  readonly id: string
  readonly title: string | null
  readonly workingDir: string
  readonly workspaceKind: string | null
}

const MAX_RECENT = 20
const MAX_LOOKED_THROUGH = 500

/** The sessions and projects of the desk, the latest first, from which a chat can choose. */
export function createOfferedSessions(captureOwner: CaptureOwner, untitled: string) {
  const read = (condition: string, ...values: readonly (string | number)[]) =>
    captureOwner().db.query<SessionColumns>(
      `SELECT id, title, working_dir AS workingDir, workspace_kind AS workspaceKind FROM sessions
       WHERE ${IS_LISTED} AND status = 'active' AND working_dir <> '' AND orca_role IS NOT 'worker' AND ${condition}`,
      values,
    )
  const LATEST = 'TRUE ORDER BY user_send_at DESC, updated_at DESC LIMIT ?'
  const describe = ({ id, title, workingDir, workspaceKind }: SessionColumns): OfferedSession => ({
    id,
    title: title || untitled,
    project: workspaceKind === 'project' ? baseName(projectFolderOf(workingDir)) : '',
  })
  return {
    async find(sessionId: string): Promise<OfferedSession | undefined> {
      const [row] = await read('id = ?', sessionId)
      return row && describe(row)
    },
    recent: async () => (await read(LATEST, MAX_RECENT)).map(describe),
    /** Those of one project, its worktrees included. */
    async of(folder: string): Promise<readonly OfferedSession[]> {
      const rows = await read(LATEST, MAX_LOOKED_THROUGH)
      return rows
        .filter(({ workingDir }) => projectFolderOf(workingDir) === folder)
        .slice(0, MAX_RECENT)
        .map(describe)
    },
    async projects(): Promise<readonly { readonly workingDir: string; readonly displayName: string }[]> {
      const rows = await captureOwner().db.query<{ path: string }>(
        'SELECT path FROM recent_workdirs ORDER BY last_used_at DESC, path LIMIT ?',
        [MAX_RECENT],
      )
      return rows.map(({ path }) => ({ workingDir: path, displayName: baseName(path) }))
    },
  }
}
