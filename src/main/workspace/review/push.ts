/*
 * Pushes a branch in two steps: `planPush` checks the state the user saw and finds the target,
 * then `pushBranch` carries the plan out. A push that would drop remote commits isn't done but
 * answered with `needs-force`, which names them and the id of the remote branch. The caller sends
 * that id back as a confirmation, and it becomes the lease of the forced push. Errors of git are
 * turned into review errors on the way.
 */
import type { AheadBehind, PushConfirmation, PushResult, ReviewSnapshot } from '@marnu/maker-shared/channels'
import { listCommits, resolveCommit } from './branches'
import { assertSeenCommit } from './commit'
import { MAX_LOST_COMMITS } from './limits'
import { type PushTarget, resolvePushTarget } from './pushTarget'
import type { Repository } from './repository'
import type { WorkingStatus } from './repositoryStatus'
import { GitRunError } from './runGit'
import { asReviewError, GitReviewPushError } from './writeErrors'

/**
 * A finished push comes without `aheadBehind`, since the counts in the plan describe the state
 * before it.
 */
export type PushAnswer =
  Omit<Extract<PushResult, { kind: 'pushed' }>, 'aheadBehind'> | Extract<PushResult, { kind: 'needs-force' }>

export interface PushPlan {
  readonly branch: string
  readonly target: PushTarget
  readonly aheadBehind: AheadBehind
}

/** Whether the branch that the user saw can be pushed, and where to. */
export async function planPush(
  repository: Repository,
  working: WorkingStatus,
  seen: ReviewSnapshot,
): Promise<PushPlan> {
  const { branch, aheadBehind } = working.scope
  const { writeDisabledReasons } = working.status
  if (writeDisabledReasons.length) {
    throw new GitReviewPushError(`git push is disabled: ${writeDisabledReasons.join(', ')}`)
  }
  if (branch === null) throw new GitReviewPushError('current git branch is unavailable')
  assertSeenCommit(working, seen, null)
  return { branch, aheadBehind, target: await resolvePushTarget(repository, branch) }
}

/** Pushes the branch. What would take commits from the remote is done only with a confirmation that names them. */
export async function pushBranch(
  repository: Repository,
  plan: PushPlan,
  confirmation?: PushConfirmation,
): Promise<PushAnswer> {
  const { ahead, behind, upstream } = plan.aheadBehind
  // With 0 ahead and 1 behind this refuses even a confirmed push. With 0 and 0 and no confirmation
  // the push goes on and has nothing to move.
  if (upstream !== null && ahead === 0 && (confirmation || behind > 0)) {
    throw new GitReviewPushError('local branch has no new commits to push; pushing would rewind the remote')
  }
  if (confirmation) return pushWithLease(repository, plan, confirmation)
  // Known to be behind, a normal push would be rejected anyway, so the question is asked at once
  // and there is no output of git to pass on.
  return behind > 0 ? needsForceResult(repository, plan, '') : pushNormally(repository, plan)
}

async function pushNormally(repository: Repository, plan: PushPlan): Promise<PushAnswer> {
  try {
    return await runPush(repository, plan, plan.target.hasUpstream ? [] : ['--set-upstream'])
  } catch (error) {
    // With `--porcelain` git reports the state of each ref on stdout, so the reason is looked for
    // there. Other rejections, such as one by a hook on the remote, can't be settled by forcing
    // and are thrown.
    if (!(error instanceof GitRunError) || !/\[rejected\] \((?:non-fast-forward|fetch first)\)/.test(error.stdout)) {
      throw asReviewError(error, GitReviewPushError)
    }
    // Nobody can agree to lose commits that this computer hasn't seen.
    const { remote, remoteRef, trackingRef } = plan.target
    // The `+` moves the tracking ref even if the remote branch was rewritten. `needsForceResult`
    // reads that ref next, so the fetch has to be finished first.
    await repository
      .write(['fetch', '--no-tags', '--', remote, `+${remoteRef}:${trackingRef}`])
      .catch((failure) => Promise.reject(asReviewError(failure, GitReviewPushError)))
    return needsForceResult(repository, plan, error.stderr)
  }
}

async function pushWithLease(
  repository: Repository,
  plan: PushPlan,
  { remoteRef, expectedOid }: PushConfirmation,
): Promise<PushAnswer> {
  const expired = (why: string, stderr?: string) =>
    new GitReviewPushError(why, { kind: 'lease-expired', ...(stderr && { stderr }) })
  if (remoteRef !== plan.target.remoteRef) throw expired('remote ref changed; refresh and confirm again')
  // The tracking ref must still be what the user confirmed, or the commits they were shown are no
  // longer the ones to be lost.
  if ((await readTrackingOid(repository, plan.target, 'lease-expired')) !== expectedOid) {
    throw expired('remote tracking ref changed; refresh and confirm again')
  }
  try {
    // The remote branch is compared with this id during the push itself, which covers changes made
    // since the last fetch.
    return await runPush(repository, plan, [`--force-with-lease=${remoteRef}:${expectedOid}`])
  } catch (error) {
    if (!(error instanceof GitRunError) || !/\[rejected\] \(stale info\)/.test(error.stdout)) {
      throw asReviewError(error, GitReviewPushError)
    }
    throw expired('remote changed after confirmation; refresh and retry', error.stderr || error.stdout)
  }
}

async function runPush(
  repository: Repository,
  { branch, target: { remote, remoteRef } }: PushPlan,
  options: readonly string[],
): Promise<PushAnswer> {
  // Full ref names keep a tag with the same name as the branch from being meant.
  const refspec = `refs/heads/${branch}:${remoteRef}`
  const output = await repository.write(['push', '--porcelain', ...options, '--', remote, refspec])
  return { kind: 'pushed', remote, remoteRef, ...output }
}

/** Names the commits that the remote branch would lose. */
async function needsForceResult(
  repository: Repository,
  { branch, target }: PushPlan,
  stderr: string,
): Promise<PushAnswer> {
  const { remote, remoteRef } = target
  // The id is read once and used for the count, the list and the later lease, so all three speak
  // of the same commits.
  const expectedOid = await readTrackingOid(repository, target, 'generic')
  const own = `refs/heads/${branch}`
  const count = await repository.read(['rev-list', '--count', `${own}..${expectedOid}`, '--'])
  // The list is limited but the count is not: of 350 lost commits `lostCount` says 350, while 200
  // is the limit given for the list.
  const lostCommits = await listCommits(repository, own, expectedOid, MAX_LOST_COMMITS)
  return { kind: 'needs-force', remote, remoteRef, expectedOid, lostCount: Number(count), lostCommits, stderr }
}

/**
 * A missing ref is an error, as without its id no loss can be named or confirmed. `kind` lets the
 * caller decide whether that counts as an expired confirmation.
 */
async function readTrackingOid(
  repository: Repository,
  { trackingRef, remoteRef }: PushTarget,
  kind: 'generic' | 'lease-expired',
): Promise<string> {
  const oid = await resolveCommit(repository, trackingRef)
  if (oid) return oid
  const message = `remote tracking ref is unavailable for ${remoteRef}; update it in terminal and retry`
  throw new GitReviewPushError(message, { kind })
}
