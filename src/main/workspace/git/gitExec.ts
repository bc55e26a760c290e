import { errorCode, errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import { type GitBytes, GitExecError, type GitOptions, runGit } from './gitProcess'
import { ensureGlobalSafeDirectory, refusedRepository, repositoryTrust } from './safeDirectories'

export interface GitOutput {
  readonly stdout: string
  readonly stderr: string
}

/**
 * Runs git in a directory. The arguments are a list and reach git as they are: whoever passes on a name from outside
 * puts it behind `--` or `--end-of-options`, or makes sure that it doesn't begin with a dash.
 */
export async function gitExec(args: readonly string[], cwd?: string, options: GitOptions = {}): Promise<GitOutput> {
  const { stdout, stderr } = await gitExecBytes(args, cwd, options)
  return { stdout: stdout.toString(), stderr: stderr.toString() }
}

/** The same for output that need not be text. */
export async function gitExecBytes(args: readonly string[], cwd?: string, options: GitOptions = {}): Promise<GitBytes> {
  try {
    return await runGit.call(args, cwd, options)
  } catch (error) {
    if (!(error instanceof GitExecError) || errorCode(error.cause) === 'ENOENT') throw error
    const repository = refusedRepository(error, cwd)
    if (repository === undefined || !(await repositoryTrust.call(repository))) throw error
    return await repeatInTrusted(repository, error, () => runGit.call(args, cwd, options), options.timeoutMs)
  }
}

async function repeatInTrusted(
  repository: string,
  refusal: GitExecError,
  run: () => Promise<GitBytes>,
  timeoutMs: number | undefined,
): Promise<GitBytes> {
  try {
    await ensureGlobalSafeDirectory(repository, timeoutMs)
    return await run()
  } catch (error) {
    createLogger('git').warn(`gitExec auto safe.directory add failed for ${repository}: ${errorText(error)}`)
    throw error instanceof GitExecError && error.timedOut ? error : refusal
  }
}
