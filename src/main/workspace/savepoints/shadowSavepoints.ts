import type { GitOptions } from '../git'
import { fileAddress } from '../review/repository'
import { buildSnapshotFilePlan, resolveInside } from './filePlan'
import { type IsolatedGit, isolateGit } from './isolatedGit'
import {
  commitTree,
  commitTreeToSavepointRef,
  listShadowSavepoints,
  moveSavepointRef,
  refOf,
  resolveRevisions,
} from './savepointRefs'
import { buildMarnuCommitMessage, type SavepointTrailers } from './trailers'
import { isFile, type KeptFiles, keepFiles } from './worktreeTree'

type Meta = Omit<SavepointTrailers, 'sessionId' | 'branch' | 'baseHead'>

export interface ShadowSavepointRequest {
  readonly sessionId: string
  readonly label: string
  readonly meta: Meta
  /** Nothing is written when the files are the same as in this savepoint. */
  readonly unlessSameAs?: string
  /** Asked last: with false nothing is written. */
  readonly isStillWanted?: (kept: KeptFiles) => Promise<boolean>
}

export interface ShadowSavepoint extends KeptFiles {
  /** Undefined when none was written. */
  readonly commit: string | undefined
  readonly baseHead: string | undefined
}

/** Keeps the files of the repository as they are now. Call it in the repository's write queue. */
export async function createShadowSavepoint(
  repoRoot: string,
  { sessionId, label, meta, unlessSameAs, isStillWanted }: ShadowSavepointRequest,
  options: Pick<GitOptions, 'signal'> = {},
): Promise<ShadowSavepoint | undefined> {
  const git = await isolateGit(repoRoot, options)
  const [kept, place] = await Promise.all([
    keepFiles(git),
    readPlace(git, [refOf(sessionId), `${unlessSameAs ?? 'none'}^{tree}`]),
  ])
  if (!kept) return undefined
  const { tree } = kept
  const [parent, sameTree] = place.others
  const { baseHead } = place.trailers
  if (isStillWanted && !(await isStillWanted(kept))) return undefined
  if (tree === sameTree) return { ...kept, commit: undefined, baseHead }
  const message = buildMarnuCommitMessage(label, { ...meta, ...place.trailers, sessionId })
  return { ...kept, commit: await commitTreeToSavepointRef(git, { sessionId, tree, parent, message }), baseHead }
}

/** The same without a savepoint: git throws the files away after some weeks. */
export async function keepForTurn(
  repoRoot: string,
  options: Pick<GitOptions, 'signal'> = {},
): Promise<ShadowSavepoint | undefined> {
  const git = await isolateGit(repoRoot, options)
  const [kept, [baseHead]] = await Promise.all([keepFiles(git), resolveRevisions(git, ['HEAD'])])
  return kept && { ...kept, commit: undefined, baseHead }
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
