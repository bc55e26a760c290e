/*
 * Merges the registered worktrees with the recycle records, matched by generation, into one list,
 * and separately adds up the disk space of a folder. A record decides the state and reason shown;
 * without one that counts as put away, the worktree is in place.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import type { PutAwayWorktree, WorktreeInOverview } from '@marnu/maker-shared/channels'
import type { RecycleRecord } from './journal'
import type { ManagedWorktree } from './types'
import { exists } from './worktreeFiles'
import type { SessionFacts } from './worktreeSessions'

/** Every worktree of the app that takes up room: in its place, on its way, or saved. The newest first. */
export async function listWorktrees(
  registered: readonly ManagedWorktree[],
  records: readonly RecycleRecord[],
  sessions: SessionFacts,
): Promise<readonly WorktreeInOverview[]> {
  const open = new Map(records.flatMap((record) => (isPutAway(record) ? [[record.meta.generation, record]] : [])))
  // Registered entries come last, so their meta wins over a record's copy for the same generation.
  const metas = new Map(
    [...records.filter(isPutAway).map(({ meta }) => meta), ...registered].map((meta) => [meta.generation, meta]),
  )
  const listed = await Promise.all(
    [...metas.values()].map(async (meta): Promise<WorktreeInOverview[]> => {
      const record = open.get(meta.generation)
      // Of a deleted one only the branch is left.
      const isSaved = record?.snapshot !== undefined || record?.archive !== undefined
      // Without a snapshot or archive, the folder itself must still exist.
      if (meta.isUnfinished || !(isSaved || (await exists(meta.path)))) return []
      const { generation: id, name, branch, baseRepo, createdAt } = meta
      const state = record ? stateOf(record) : 'in-place'
      const users = await sessions.listIn(meta.path)
      return [
        {
          id,
          name,
          branch,
          baseRepo,
          path: meta.path,
          createdAt,
          state,
          reason: record?.reason ?? null,
          sessions: users,
        },
      ]
    }),
  )
  return listed.flat().sort((a, b) => b.createdAt.localeCompare(a.createdAt))
}

/**
 * A record being restored or already restored no longer counts, so its worktree is listed only if
 * registered.
 */
export const isPutAway = ({ phase }: RecycleRecord) => phase !== 'restoring' && phase !== 'restored'

export const stateOf = ({ phase, state }: RecycleRecord): PutAwayWorktree['state'] =>
  phase === 'removed' ? 'saved' : state

/** How much room a folder takes, in bytes. What goes while it is measured counts nothing. */
export async function measureFolder(folder: string): Promise<number> {
  const entries = await fs.readdir(folder, { withFileTypes: true }).catch(() => [])
  let size = 0
  for (const entry of entries) {
    const file = path.join(folder, entry.name)
    // A symbolic link is not a directory here and lstat does not follow it, so links can't cause
    // loops or count outside files.
    size += entry.isDirectory() ? await measureFolder(file) : await fs.lstat(file).then(sizeOnDisk, () => 0)
  }
  return size
}

/**
 * Blocks are units of 512 bytes: a 10-byte file holding 8 blocks counts as 4096.
 */
const sizeOnDisk = ({ size, blocks }: { readonly size: number; readonly blocks: number }) =>
  process.platform === 'win32' ? size : blocks * 512
