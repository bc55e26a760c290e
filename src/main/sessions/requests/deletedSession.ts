import path from 'node:path'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { Logger } from '../../foundation/types'
import type { DbClient } from '../../localDb'
import { removeDialogueDir } from './createSession'
import type { RemoveAttachmentsOf } from './ownAttachments'

export interface LeftoverDeps {
  readonly logger: Logger
  readonly dialogueRoot: () => string
  readonly removeAttachmentsOf: RemoveAttachmentsOf
  /** Whether a session of another data owner works there. */
  readonly isFolderOfOther?: (folder: string) => Promise<boolean>
}

/** Removes the files that only this deleted session, its stored queue included, needed. What its agent wrote stays. */
export async function removeLeftovers(
  db: DbClient,
  { id, workspaceKind, workingDir }: SessionRow,
  { dialogueRoot, removeAttachmentsOf, isFolderOfOther }: LeftoverDeps,
): Promise<void> {
  const day = path.dirname(workingDir)
  const isOwnFolder = workspaceKind === 'dialogue' && path.dirname(day) === path.resolve(dialogueRoot())
  // The workers of a team share the folder of their lead.
  const others = "SELECT 1 FROM sessions WHERE working_dir = ? AND id <> ? AND status <> 'deleted' LIMIT 1"
  if (isOwnFolder && !(await db.queryOne(others, [workingDir, id])) && !(await isFolderOfOther?.(workingDir))) {
    await removeDialogueDir(workingDir)
  }
  await removeAttachmentsOf(db, id)
}
