/*
 * Answers questions about a folder's repository by running git and reading what it prints.
 * Everything but the branch list and the version check goes through one helper that turns a
 * refusal by git into undefined, while a git that could not be run at all still throws. The folder
 * is looked at first, since the search for the base repository takes its root from that result.
 * Nothing is cached, so each call sees the repository as it is now.
 */
import path from 'node:path'
import type { DetectedFolder } from '@marnu/maker-shared/channels'
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import { errorCode } from '../../foundation/errorCode'
import { GitExecError, gitExec } from '../git'

const MAX_BRANCHES = 500

const NO_REPOSITORY: DetectedFolder = {
  gitInstalled: true,
  isGitRepo: false,
  repoRoot: null,
  isInsideWorktree: false,
  currentBranch: null,
  hasCommits: false,
}

export async function detectCwd(folder: string): Promise<DetectedFolder> {
  const ask = (...args: string[]) => askGit(folder, args)
  try {
    const repoRoot = await ask('rev-parse', '--show-toplevel')
    if (!repoRoot) return NO_REPOSITORY
    // A linked worktree has a git directory of its own below the common one, so the two paths
    // differ only there. A detached HEAD gives no branch; a new repository gives a branch but no
    // commit.
    const [own, common, currentBranch, head] = await Promise.all([
      ask('rev-parse', '--absolute-git-dir'),
      ask('rev-parse', '--path-format=absolute', '--git-common-dir'),
      ask('symbolic-ref', '--quiet', '--short', 'HEAD'),
      ask('rev-parse', '--verify', '--quiet', 'HEAD^{commit}'),
    ])
    return {
      gitInstalled: true,
      isGitRepo: true,
      repoRoot: path.resolve(repoRoot),
      isInsideWorktree: own !== common,
      currentBranch: currentBranch ?? null,
      hasCommits: head !== undefined,
    }
  } catch (error) {
    // Starting a process fails with ENOENT when the program is missing, but also when the folder
    // is. The version check runs without the folder and tells the two apart.
    if (error instanceof GitExecError && errorCode(error.cause) === 'ENOENT') {
      return { ...NO_REPOSITORY, gitInstalled: await isGitInstalled() }
    }
    throw error
  }
}

/** The repository in which a worktree for this folder is made, and where the folder lies in it. */
export async function findBaseRepo(
  folder: string,
  { repoRoot }: DetectedFolder,
): Promise<{ baseRepo: string; subfolder: string } | undefined> {
  if (!repoRoot) return undefined
  // At the root git prints an empty prefix, which arrives as undefined and ends as ".".
  const subfolder = (await askGit(folder, ['rev-parse', '--show-prefix'])) ?? ''
  return { baseRepo: managedWorktreePlace(repoRoot)?.baseRepo ?? repoRoot, subfolder: path.normalize(subfolder || '.') }
}

/** Local and remote branches, the one with the newest commit first. */
export async function listBranches(
  repository: string,
): Promise<{ branches: string[]; current: string | null; isCut: boolean }> {
  const format = ['--sort=-committerdate', `--count=${MAX_BRANCHES}`, '--format=%(refname)%00%(symref)']
  const [refs, current] = await Promise.all([
    gitExec(['for-each-ref', ...format, 'refs/heads', 'refs/remotes'], repository),
    askGit(repository, ['symbolic-ref', '--quiet', '--short', 'HEAD']),
  ])
  // Counted before symbolic refs such as origin/HEAD are dropped, so 500 lines mean a cut list
  // even if fewer names are returned.
  const lines = refs.stdout.trimEnd().split('\n')
  const branches = lines.flatMap((line) => {
    const [name = '', target] = line.split('\0')
    return name && !target ? [name.replace(/^refs\/(heads|remotes)\//, '')] : []
  })
  return { branches, current: current ?? null, isCut: lines.length >= MAX_BRANCHES }
}

/** The commit that a branch, or "HEAD", or a commit's own id stands for. Names from outside can be nothing else. */
export async function resolveCommit(repository: string, source: string): Promise<string | undefined> {
  // A local branch wins over a remote one, and both win over a commit id: a branch named "abcdef1"
  // is found before the commit.
  const names = [`refs/heads/${source}`, `refs/remotes/${source}`]
  if (source === 'HEAD' || /^[0-9a-f]{7,64}$/.test(source)) names.push(source)
  for (const name of names) {
    const commit = await askGit(repository, [
      'rev-parse',
      '--verify',
      '--quiet',
      '--end-of-options',
      `${name}^{commit}`,
    ])
    if (commit) return commit
  }
  return undefined
}

/** The first line of git's answer, or undefined when it refuses. */
async function askGit(folder: string, args: readonly string[]): Promise<string | undefined> {
  try {
    // Only the final line break goes, so spaces at the end of a path survive.
    return (await gitExec(args, folder)).stdout.replace(/\r?\n$/, '') || undefined
  } catch (error) {
    // An exit code shows that git ran and said no.
    if (error instanceof GitExecError && error.exitCode !== undefined) return undefined
    throw error
  }
}

const isGitInstalled = () =>
  gitExec(['--version']).then(
    () => true,
    () => false,
  )
