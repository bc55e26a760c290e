/** Managed worktrees: made for a session, recycled, restored, handed over. */
export const worktreeChannels = {}
