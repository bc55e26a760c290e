/*
 * Makes one commit from the staged changes, or from all shown changes when the unstaged ones are
 * included, and answers with the new commit's id and git's output. The request is first held
 * against the current status and then against the snapshot that the user saw. Only after that is
 * the index touched: staging comes first, then the commit. If the commit fails, the staging done
 * for it is taken back.
 */
import type { ReviewSnapshot } from '@marnu/maker-shared/channels'
import { resolveCommit } from './branches'
import type { Repository } from './repository'
import { ownPaths } from './repositoryChanges'
import type { WorkingStatus } from './repositoryStatus'
import { gitErrorText } from './runGit'
import { asReviewError, GitReviewCommitError, staleError } from './writeErrors'

export interface CommitChoice {
  readonly message: string
  readonly includeUnstaged: boolean
}

export async function commitStagedChanges(
  repository: Repository,
  working: WorkingStatus,
  seen: ReviewSnapshot,
  { message, includeUnstaged }: CommitChoice,
): Promise<{ readonly commitOid: string; readonly stdout: string; readonly stderr: string }> {
  // Both checks run before the first write and outside the try, so a refusal leaves the index as
  // it was and keeps its own error.
  assertCanCommit(working, { message, includeUnstaged })
  assertSeenCommit(working, seen, includeUnstaged ? 'changed' : 'staged')
  try {
    const undo = includeUnstaged ? await stageEverything(repository, working) : null
    // The message goes in through standard input, so a leading dash or its length can't disturb
    // the arguments.
    const output = await repository.write(['commit', '-F', '-'], { stdin: message }).catch(async (error) => {
      // A hook that runs on after the commit can still fail, or take too long.
      if ((await resolveCommit(repository, 'HEAD')) !== seen.headOid) return { stdout: '', stderr: gitErrorText(error) }
      await undo?.()
      throw error
    })
    return { commitOid: (await repository.read(['rev-parse', 'HEAD'])).trim(), ...output }
  } catch (error) {
    throw asReviewError(error, GitReviewCommitError)
  }
}

export function assertCanCommit({ status, staged }: WorkingStatus, { message, includeUnstaged }: CommitChoice): void {
  const refuse = (why: string) => {
    throw new GitReviewCommitError(why)
  }
  if (!message.trim()) refuse('commit message is required')
  if (status.writeDisabledReasons.length) refuse(`git commit is disabled: ${status.writeDisabledReasons.join(', ')}`)
  if (includeUnstaged && !status.dirty) refuse('there are no changes to commit')
  if (!includeUnstaged && !staged.length) refuse('there are no staged changes to commit')
}

/** The commit goes onto the branch that the user saw, and holds what he saw. */
export function assertSeenCommit(
  { status: { snapshot } }: WorkingStatus,
  seen: ReviewSnapshot,
  content: 'staged' | 'changed' | null,
): void {
  // A missing snapshot yields undefined here and so counts as another branch, which is why the
  // accesses after it need no question mark.
  if (snapshot?.branch !== seen.branch || snapshot.headOid !== seen.headOid) throw staleError('the branch has changed')
  if (content && snapshot[content] !== seen[content]) throw staleError('the changes are not those that were shown')
}

/** Stages what was shown, without folders that are repositories of their own. The answer takes it back. */
async function stageEverything(repository: Repository, { unstaged }: WorkingStatus): Promise<() => Promise<void>> {
  // Keeps the index as a tree object, so that read-tree can bring back exactly this state, with
  // what was staged before. Without -u the files in the folder stay untouched.
  const before = (await repository.write(['write-tree'])).stdout.trim()
  const changes = unstaged.filter(({ isUntracked, isSubmodule }) => !(isUntracked && isSubmodule))
  await repository.writePaths(['add', '-A'], changes.flatMap(ownPaths))
  return async () => void (await repository.write(['read-tree', '-m', before]))
}
