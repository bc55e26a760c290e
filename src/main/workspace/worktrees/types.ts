import * as z from 'zod'

/** A hand-over to the main folder that has begun. Names of files are bytes, one character each. */
export const handOver = z.object({
  sessionId: z.string(),
  /** Where the main folder was: the full name of its branch, or null for none, and the commit. */
  baseRef: z.string().nullable(),
  baseHead: z.string(),
  /** The branch of the worktree, and its commit. */
  headRef: z.string(),
  head: z.string(),
  /** Holds the tracked files as they lay in the worktree. */
  commit: z.string(),
  stagedTree: z.string(),
  /** Other files that the main folder did not have. */
  added: z.array(z.string()),
  /** Files and folders that stay in the worktree, and keep it. */
  leftBehind: z.array(z.string()),
})
export type HandOver = z.infer<typeof handOver>

/** A worktree that the app made for a session, as the registry keeps it. */
export const managedWorktree = z.object({
  sessionId: z.string(),
  /** Tells it from an earlier or later worktree of the same session. */
  generation: z.string(),
  name: z.string(),
  path: z.string(),
  baseRepo: z.string(),
  branch: z.string(),
  /** Where the branch began. */
  startCommit: z.string(),
  createdAt: z.string(),
  /** Git is still writing it. Nobody has been told of it. */
  isUnfinished: z.boolean().optional(),
  /** It was made for a session that does not exist yet. */
  awaitsSession: z.boolean().optional(),
  /** The user has brought it back while its sessions stay put away. */
  isWanted: z.boolean().optional(),
  handOver: handOver.optional(),
})
export type ManagedWorktree = z.infer<typeof managedWorktree>

/**
 * What the user is told about a worktree, by the names of the texts. "rebuilt": its folder was gone and was made again from
 * its branch. "without packages": it came back, but what was installed there did not. "lacks files": not all local files of the
 * project could be copied.
 */
export type WorktreeNotice = 'worktreeRebuilt' | 'worktreeWithoutPackages' | 'worktreeLacksFiles'

/** Copies what was written in the editor and not saved to the same files in another folder. */
export type CarryTexts = (
  from: string,
  to: string,
) => Promise<{
  /** Below the folder: files for which the other folder has unsaved text of its own. */
  readonly leftBehind: readonly string[]
  /** Once it is clear in which folder the work goes on: the texts stand there alone. */
  readonly settle: (hasMoved: boolean) => Promise<void>
}>
