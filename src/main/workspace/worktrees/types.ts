import { z } from 'zod'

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
})
export type ManagedWorktree = z.infer<typeof managedWorktree>
