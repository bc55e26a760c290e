/*
 * Finds the repository that a session's review looks at. The session's row and its recent tool
 * calls give a folder, and git then names the top of the repository around it. What prevents a
 * review comes back as a scope with a reason, except for a remote session, which throws.
 */
import path from 'node:path'
import { isFolder } from '@marnu/host-files/places'
import type { ReviewDisabledReason, ReviewScope } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { CaptureOwner } from '../../foundation/ownerWork'
import { queryRecentToolUseContents, resolveSessionGitDir } from './reviewedDirectories'
import { GitRunError, gitErrorText, isGitMissingError, runGit } from './runGit'

/** Where a session's review looks. Without a repository the scope says why. */
export async function resolveReviewScope(sessionId: string, captureOwner: CaptureOwner): Promise<ReviewScope> {
  // Captured once, so both queries below read the same database even if the owner changes while
  // they wait.
  const owner = captureOwner()
  const row = await owner.db.queryOne<{
    workingDir: string | null
    worktreePath: string | null
    remoteHostId: string | null
  }>(
    `SELECT working_dir AS workingDir, worktree_path AS worktreePath, remote_host_id AS remoteHostId
     FROM sessions WHERE id = ?`,
    [sessionId],
  )
  if (!row) return disabled('no-session')
  // Refused before any folder is looked at, because the paths in the row belong to another
  // computer.
  if (row.remoteHostId) {
    throwIpcError('SSH_CONNECT_FAILED', 'SSH workspace review could not connect to the remote host')
  }
  const { workingDir, worktreePath } = row
  const found = await resolveSessionGitDir(await queryRecentToolUseContents(owner.db, sessionId), {
    worktreePath,
    workingDir,
  })
  // No candidate lies in a repository. An existing working directory gives `non-git`; a missing or
  // unset one gives `no-directory`.
  if (!found) return disabled(workingDir && (await isFolder(workingDir)) ? 'non-git' : 'no-directory')
  // The folder was found to exist, which `isGitMissingError` relies on to tell a missing git from
  // a missing folder.
  const { repoRoot, disabledReason, disabledMessage } = await readRepoRoot(found.workdir)
  if (repoRoot === null) return disabled(disabledReason, disabledMessage)
  return { ...NO_SCOPE, repoRoot, source: found.source }
}

/** The top of the repository around a folder that exists. */
export async function readRepoRoot(
  dir: string,
): Promise<
  | { readonly repoRoot: string; readonly disabledReason: null; readonly disabledMessage: null }
  | { readonly repoRoot: null; readonly disabledReason: ReviewDisabledReason; readonly disabledMessage: string | null }
> {
  try {
    // Removes just the line end that git adds. A full trim would damage a folder name that ends in
    // a blank.
    const root = (await runGit(['rev-parse', '--show-toplevel'], { cwd: dir })).stdout.replace(/\r?\n$/, '')
    if (root) return { repoRoot: path.resolve(root), disabledReason: null, disabledMessage: null }
    return { repoRoot: null, disabledReason: 'non-git', disabledMessage: null }
  } catch (error) {
    if (isGitMissingError(error)) return { repoRoot: null, disabledReason: 'git-unavailable', disabledMessage: null }
    // Git refuses a repository that belongs to another user with these words. Its own text goes
    // along for the user to read.
    const isUntrusted = error instanceof GitRunError && /dubious ownership/i.test(error.stderr)
    if (isUntrusted) return { repoRoot: null, disabledReason: 'untrusted', disabledMessage: gitErrorText(error) }
    // Every other failure counts as `non-git` too, and its text is dropped.
    return { repoRoot: null, disabledReason: 'non-git', disabledMessage: null }
  }
}

/**
 * Copies made by spreading share the one `aheadBehind` object, so replace it and never change it
 * in place.
 */
export const NO_SCOPE: ReviewScope = {
  repoRoot: null,
  disabledReason: null,
  disabledMessage: null,
  source: null,
  branch: null,
  aheadBehind: { ahead: 0, behind: 0, upstream: null },
  hasPushTarget: false,
}

function disabled(disabledReason: ReviewDisabledReason, disabledMessage: string | null = null): ReviewScope {
  return { ...NO_SCOPE, disabledReason, disabledMessage }
}
