import { textOfBytes } from '@marnu/maker-shared/diffs/byteText'
import { GitFolder, type GitOptions, gitExecBytes } from '../git'

/** A savepoint was given up, since git could have run programs that the repository names. */
class SnapshotGitIsolationError extends Error {
  override readonly name = 'SnapshotGitIsolationError'
}

export interface IsolatedGit {
  readonly repoRoot: string
  /** False when the user doesn't want git to look at files that it doesn't know. */
  readonly showsUntracked: boolean
  /** Runs git and answers its output; names in it keep every byte (see `textOfBytes`). */
  run(args: readonly string[], options?: GitOptions): Promise<string>
}

/** Git for savepoints: no hook, filter or diff program runs, not even the user's, and no lock of his is taken. */
export async function isolateGit(repoRoot: string, options: GitOptions = {}): Promise<IsolatedGit> {
  if (!repoRoot) throw new SnapshotGitIsolationError('snapshot git isolation requires a repository path')
  const folder = new GitFolder(repoRoot, options)
  const settings = await folder.settings().catch((cause) => {
    const message = 'snapshot git isolation could not read repository config; aborting automatic snapshot'
    throw new SnapshotGitIsolationError(message, { cause })
  })
  const untracked = settings.findLast(({ name }) => name === 'status.showuntrackedfiles')?.value ?? ''
  return {
    repoRoot,
    showsUntracked: !['no', 'false'].includes(untracked),
    async run(args, more = {}) {
      const extraEnv = { GIT_OPTIONAL_LOCKS: '0', ...options.extraEnv, ...more.extraEnv }
      const { stdout } = await gitExecBytes(args, folder, { ...options, ...more, extraEnv, programs: 'nobody' })
      return textOfBytes(stdout)
    },
  }
}

/** One isolated run. */
export async function isolatedGitExec(
  args: readonly string[],
  repoRoot: string | undefined,
  options: GitOptions = {},
): Promise<string> {
  return (await isolateGit(repoRoot ?? '', options)).run(args)
}
