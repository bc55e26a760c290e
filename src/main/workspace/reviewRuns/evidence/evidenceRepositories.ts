import fs from 'node:fs/promises'
import path from 'node:path'
import type { ReviewBranchDiff, ReviewData, ReviewScope } from '@marnu/maker-shared/channels'
import { errorText } from '../../../foundation/errorCode'
import { openRepository } from '../../review/repository'
import type { RepositoryWorker } from '../../review/repositoryWorker'
import { NO_SCOPE, readRepoRoot } from '../../review/scope'
import { CLOCK_SKEW_MS, MAX_ADDITIONAL_REPOSITORIES, MAX_MTIME_PROBES, MAX_SNAPSHOT_READS } from '../limits'
import { ReviewFailedError } from '../runReviewer'

/** What has changed in one repository. */
export interface RepositoryEvidence {
  readonly root: string
  /** All that is uncommitted. */
  readonly workspace: ReviewData
  /** What the branch has committed since it left its base; null when that is nothing. */
  readonly branch: ReviewBranchDiff | null
  readonly branchUnavailableReason: string | null
}

export const hasChanges = ({ workspace, branch }: RepositoryEvidence) => workspace.summary.dirty || branch !== null

/** Null where there is no repository. */
export async function readRepositoryEvidence(
  sessionId: string,
  scope: ReviewScope,
  worker: RepositoryWorker,
): Promise<RepositoryEvidence | null> {
  const root = scope.repoRoot
  if (root === null) return null
  const workspace = await readReviewWorkspaceSnapshot(() => worker.ask('data', scope, sessionId, {}))
  try {
    const branch = await worker.ask('branchDiff', scope, null, {})
    const isEmpty = branch.diffs.length === 0 && !branch.capped
    // Without commits, or without another branch, there is nothing to compare with.
    const isMissing = branch.warning?.code === 'merge-base-missing' || branch.warning?.code === 'base-missing'
    const branchUnavailableReason = isMissing ? (branch.warning?.message ?? null) : null
    return { root, workspace, branch: isEmpty ? null : branch, branchUnavailableReason }
  } catch (error) {
    return { root, workspace, branch: null, branchUnavailableReason: errorText(error) }
  }
}

/**
 * With all patches the changes are as they were read. Where some are only listed, the reviewer looks at them later, so
 * two reads have to agree.
 */
export async function readReviewWorkspaceSnapshot(read: () => Promise<ReviewData>): Promise<ReviewData> {
  for (let attempt = 0; attempt < MAX_SNAPSHOT_READS; attempt++) {
    const first = await read()
    if (!hasCappedDiff(first)) return first
    const second = await read()
    if (!hasCappedDiff(second) || first.status?.snapshot?.changed === second.status?.snapshot?.changed) return second
  }
  throw new ReviewFailedError('changing', 'The files kept changing while the review was being prepared')
}

const hasCappedDiff = ({ diffs: { capped } }: ReviewData) => capped.staged !== null || capped.unstaged !== null

/** Their repository only says that something has changed there. What it is, they tell as repositories of their own. */
export const changedSubmodules = ({ root, workspace }: RepositoryEvidence): readonly string[] =>
  listEntries(workspace).flatMap(({ path: name, isSubmodule }) => (isSubmodule ? path.join(root, name) : []))

const listEntries = ({ diffs: { staged, unstaged, capped } }: ReviewData) => [
  ...staged,
  ...unstaged,
  ...(capped.staged?.files ?? []),
  ...(capped.unstaged?.files ?? []),
]

/** Other repositories that these folders lie in, as far as the session has changed them. */
export async function readAdditionalRepositories(
  sessionId: string,
  folders: readonly string[],
  { knownRoot, since }: { readonly knownRoot: string | null; readonly since: number },
  worker: RepositoryWorker,
): Promise<readonly RepositoryEvidence[]> {
  const roots = new Set<string>()
  for (const folder of folders) {
    const { repoRoot } = await readRepoRoot(folder)
    if (repoRoot && repoRoot !== knownRoot) roots.add(repoRoot)
  }
  const found: RepositoryEvidence[] = []
  for (const repoRoot of roots) {
    if (found.length === MAX_ADDITIONAL_REPOSITORIES) break
    const scope: ReviewScope = { ...NO_SCOPE, repoRoot, source: 'workingDir' }
    const evidence = await readRepositoryEvidence(sessionId, scope, worker)
    if (evidence && hasChanges(evidence) && (await reviewRepositoryChangedSince(evidence, since))) found.push(evidence)
  }
  return found
}

async function reviewRepositoryChangedSince({ root, workspace, branch }: RepositoryEvidence, since: number) {
  const threshold = since - CLOCK_SKEW_MS
  for (const { path: name } of listEntries(workspace).slice(0, MAX_MTIME_PROBES)) {
    const file = path.join(root, name)
    // Of a deleted file its folder tells.
    const stat = await fs.stat(file).catch(() => fs.stat(path.dirname(file)).catch(() => null))
    if (stat && stat.mtimeMs >= threshold) return true
  }
  if (!branch) return false
  const time = await openRepository(root)
    .read(['log', '-1', '--format=%ct', 'HEAD'])
    .catch(() => '0')
  return Number(time) * 1000 >= threshold
}
