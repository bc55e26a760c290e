import type { PreviewedDiff } from '@marnu/maker-shared/channels'
import type { Repository } from './repository'
import { readPreviewedTrees } from './repositoryReads'

/** Where one side of a changed file can be read. Null: the file didn't exist there. */
export type SideLocation =
  | { readonly kind: 'worktree'; readonly path: string }
  /** Without a blob it could not be found. */
  | { readonly kind: 'oid'; readonly path: string; readonly oid: string | null }
  | null

export interface PreviewedFile {
  readonly diff: PreviewedDiff
  readonly commitOid: string | null
  readonly branchBaseRef: string | null
}

export async function resolveSides(
  repository: Repository,
  { diff, commitOid, branchBaseRef }: PreviewedFile,
): Promise<{ readonly old: SideLocation; readonly new: SideLocation }> {
  const { source, path, status, index } = diff
  const hasOld = status !== 'added' && status !== 'untracked'
  const hasNew = status !== 'deleted'
  const isWorking = source === 'staged' || source === 'unstaged'
  const needsTrees = !isWorking && ((hasOld && !index.oldOid) || (hasNew && !index.newOid))
  const trees = needsTrees ? await readPreviewedTrees(repository, { source, commitOid, branchBaseRef }) : null
  // An empty name stands for the index.
  const from = source === 'unstaged' ? '' : source === 'staged' ? 'HEAD' : (trees?.from ?? null)
  const to = source === 'staged' ? '' : (trees?.to ?? null)
  const oldPath = diff.oldPath ?? path
  const blob = async (name: string, oid: string | null, tree: string | null): Promise<SideLocation> => ({
    kind: 'oid',
    path: name,
    oid: oid ?? (tree === null ? null : await readTreeOid(repository, tree, name)),
  })
  const [old, now] = await Promise.all([
    hasOld ? blob(oldPath, index.oldOid, from) : null,
    !hasNew ? null : source === 'unstaged' ? ({ kind: 'worktree', path } as const) : blob(path, index.newOid, to),
  ])
  return { old, new: now }
}

async function readTreeOid(repository: Repository, tree: string, path: string): Promise<string | null> {
  const output = await repository.read(['rev-parse', '--verify', '--quiet', `${tree}:${path}`]).catch(() => '')
  return output.trim() || null
}

export async function readBlobSize(repository: Repository, oid: string): Promise<number> {
  return Number((await repository.read(['cat-file', '-s', oid])).trim())
}

/** At most one byte more than the limit, so that the caller sees that it is too much. */
export function readBlob(repository: Repository, oid: string, maxBytes: number): Promise<Buffer> {
  return repository.readBytes(['cat-file', 'blob', oid], { maxStdoutBytes: maxBytes + 1 })
}
