import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
import type { WorktreeInOverview } from '@marnu/maker-shared/channels'
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import { isInCheckout } from '../../foundation/checkouts'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { OtherOwners, UsedConversations, WorktreeReference } from '../../localDb/types'

type SessionInFolder = WorktreeInOverview['sessions'][number]

export type KnownSession = Pick<WorktreeReference, 'id' | 'status' | 'workingDir'>

/** What the sessions' own records and their agents tell about who needs a folder. */
export interface SessionFacts {
  /** Where the session works; undefined when there is no such session. */
  readonly folderOf: (sessionId: string) => Promise<string | undefined>
  /** Whether another data owner has a session with this id. It takes a while. */
  readonly isOfOther: (sessionId: string) => Promise<boolean>
  /** Whether a session other than this one works in the folder, or may want to, whoever it belongs to. */
  readonly isInUse: (folder: string, except?: string) => Promise<boolean>
  /** The sessions that work in the folder, or will when they come back. */
  readonly listIn: (folder: string) => Promise<readonly SessionInFolder[]>
  /**
   * All sessions there ever were, and those that are there of other data owners: to ask for each worktree by itself would
   * take many times as long.
   */
  readonly listAll: () => Promise<readonly KnownSession[]>
  readonly moveTo: (sessionId: string, folder: string) => Promise<void>
}

export function readSessionFacts(
  captureOwner: CaptureOwner,
  liveFolders: () => readonly string[],
  onMoved: (sessionId: string, folder: string) => void,
  /** Those of all owners. */
  usedConversations: () => Promise<Pick<UsedConversations, 'sessionIds' | 'isComplete'>>,
  otherOwners: Pick<OtherOwners, 'listSessions'>,
): SessionFacts {
  /** An account can have adopted the session of a worktree: both then work there under the same id. */
  async function references(): Promise<readonly KnownSession[]> {
    const own = await captureOwner().db.readLocalWorktreeReferences()
    return [...own, ...(await otherOwners.listSessions())]
  }
  return {
    async folderOf(sessionId) {
      const sql = 'SELECT working_dir AS folder FROM sessions WHERE id = ?'
      return (await captureOwner().db.queryOne<{ folder: string | null }>(sql, [sessionId]))?.folder ?? undefined
    },
    async isOfOther(sessionId) {
      const { sessionIds, isComplete } = await usedConversations()
      return !isComplete || sessionIds.includes(sessionId)
    },
    async isInUse(folder, except) {
      if (liveFolders().some((live) => isInCheckout(folder, live))) return true
      return (await references()).some(
        ({ id, status, workingDir }) =>
          id !== except && status !== 'archived' && status !== 'deleted' && isWithin(folder, workingDir ?? '/'),
      )
    },
    async listIn(folder) {
      const sql = `SELECT id, title, status = 'archived' AS isArchived, working_dir AS folder FROM sessions
        WHERE status <> 'deleted' AND substr(working_dir, 1, length(?)) = ? ORDER BY updated_at DESC`
      const rows = await captureOwner().db.query<SessionInFolder & { readonly folder: string }>(sql, [folder, folder])
      const there = rows.filter((row) => isWithin(folder, row.folder))
      return there.map(({ id, title, isArchived }) => ({ id, title, isArchived: Boolean(isArchived) }))
    },
    listAll: references,
    async moveTo(sessionId, folder) {
      const sql = "UPDATE sessions SET working_dir = ?, workspace_kind = 'project' WHERE id = ?"
      await captureOwner().db.exec(sql, [folder, sessionId])
      onMoved(sessionId, folder)
    },
  }
}

/** The root of the app's worktree in which a folder lies. */
export const worktreeRootOf = (folder: string | undefined): string | undefined => {
  const root = folder && managedWorktreePlace(folder)?.root
  return root ? path.resolve(root) : undefined
}
