import type { GitOptions } from '../git'
import { fileAddress } from '../review/repository'
import { buildSnapshotFilePlan, resolveInside } from './filePlan'
import { type IsolatedGit, isolateGit } from './isolatedGit'
import { MAX_SAVEPOINT_BYTES } from './limits'
import {
  commitTree,
  commitTreeToSavepointRef,
  listShadowSavepoints,
  moveSavepointRef,
  refOf,
  resolveRevisions,
} from './savepointRefs'
import { buildMarnuCommitMessage, type SavepointTrailers } from './trailers'
import { isFile, writeWorktreeTreeForPaths } from './worktreeTree'

type Meta = Omit<SavepointTrailers, 'sessionId' | 'branch' | 'baseHead'>

export interface ShadowSavepointRequest {
  readonly sessionId: string
  readonly label: string
  readonly meta: Meta
  /** Nothing is written when the files are the same as in this savepoint. */
  readonly unlessSameAs?: string
  /** Asked last: with false nothing is written. */
  readonly isStillWanted?: () => boolean
}

/**
 * Keeps the files of the repository as they are now. Call it in the repository's write queue. Answers the savepoint's
 * commit; undefined when none was written.
 */
export async function createShadowSavepoint(
  repoRoot: string,
  { sessionId, label, meta, unlessSameAs, isStillWanted }: ShadowSavepointRequest,
  options: Pick<GitOptions, 'signal'> = {},
): Promise<string | undefined> {
  const git = await isolateGit(repoRoot, options)
  const [plan, place] = await Promise.all([
    buildSnapshotFilePlan(git),
    readPlace(git, [refOf(sessionId), `${unlessSameAs ?? 'none'}^{tree}`]),
  ])
  const size = plan.includedFiles.reduce((sum, { sizeBytes = 0 }) => sum + sizeBytes, 0)
  // Half of the changes would be worse than none: whoever restores them would believe in the whole.
  if (plan.statusTruncated || size > MAX_SAVEPOINT_BYTES) return undefined
  const paths = plan.includedFiles.flatMap(({ pathsForPathspec }) => pathsForPathspec)
  const tree = await writeWorktreeTreeForPaths(git, paths)
  const [parent, sameTree] = place.others
  if (tree === sameTree || isStillWanted?.() === false) return undefined
  const message = buildMarnuCommitMessage(label, { ...meta, ...place.trailers, sessionId })
  return commitTreeToSavepointRef(git, { sessionId, tree, parent, message })
}

/**
 * Gives a savepoint another label, also when the next turn has begun by now. Once more stands on it, it keeps its own:
 * the savepoints above get new ids, and those of other kinds are known elsewhere.
 */
export async function relabelSavepoint(
  repoRoot: string,
  { sessionId, commit, label }: { readonly sessionId: string; readonly commit: string; readonly label: string },
): Promise<void> {
  const git = await isolateGit(repoRoot)
  const entries = await listShadowSavepoints(git, sessionId)
  const place = entries.findIndex((entry) => entry.commit === commit)
  const [newest, above] = [entries[0], entries.slice(0, Math.max(0, place))]
  if (place < 0 || !newest || above.some(({ kind }) => kind !== 'turn-start')) return
  let [parent] = await resolveRevisions(git, [`${commit}^`])
  for (const entry of entries.slice(0, place + 1).reverse()) {
    const message = buildMarnuCommitMessage(entry.commit === commit ? label : entry.label, entry)
    parent = await commitTree(git, { tree: `${entry.commit}^{tree}`, parent, message })
  }
  if (parent) await moveSavepointRef(git, sessionId, newest.commit, parent)
}

/** Of these paths, those that a savepoint would not hold; undefined when there are too many changes to tell. */
export async function listUnprotectedPaths(
  repoRoot: string,
  paths: readonly string[],
): Promise<readonly string[] | undefined> {
  if (paths.length === 0) return []
  const { skippedFiles, statusTruncated } = await buildSnapshotFilePlan(repoRoot)
  if (statusTruncated) return undefined
  const skipped = new Set(skippedFiles.flatMap(({ pathsForPathspec }) => pathsForPathspec))
  const left = [...new Set(paths)].filter((file) => skipped.has(file) && resolveInside(repoRoot, file) !== undefined)
  const areThere = await Promise.all(left.map((file) => isFile(fileAddress(repoRoot, file))))
  return left.filter((_, at) => areThere[at])
}

/** The branch and commit that are checked out, as far as there are any, and what the other revisions name. */
async function readPlace(git: IsolatedGit, revisions: readonly string[]) {
  const [branch, [baseHead, ...others]] = await Promise.all([
    git.run(['symbolic-ref', '--quiet', '--short', 'HEAD']).catch(() => ''),
    resolveRevisions(git, ['HEAD', ...revisions]),
  ])
  const trailers = { ...(branch.trim() && { branch: branch.trim() }), ...(baseHead && { baseHead }) }
  return { trailers, others }
}
