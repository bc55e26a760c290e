import { errorCode, errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import { type GitBytes, GitExecError, type GitOptions } from './gitProcess'
import { ensureGlobalSafeDirectory, refusedRepository, repositoryTrust } from './safeDirectories'
import { GitFolder, type ProgramsOf } from './safeRuns'

export interface GitOutput {
  readonly stdout: string
  readonly stderr: string
}

export interface GitExecOptions extends GitOptions {
  /** Whose programs git may start on the way; those of the user's own settings unless given. */
  readonly programs?: ProgramsOf
}

/**
 * Runs git in a directory. The arguments are a list and reach git as they are: whoever passes on a name from outside
 * puts it behind `--` or `--end-of-options`, or makes sure that it doesn't begin with a dash.
 */
export async function gitExec(
  args: readonly string[],
  place?: string | GitFolder,
  options: GitExecOptions = {},
): Promise<GitOutput> {
  const { stdout, stderr } = await gitExecBytes(args, place, options)
  return { stdout: stdout.toString(), stderr: stderr.toString() }
}

/** The same for output that need not be text. */
export async function gitExecBytes(
  args: readonly string[],
  place?: string | GitFolder,
  { programs = 'users', ...options }: GitExecOptions = {},
): Promise<GitBytes> {
  const folder = place instanceof GitFolder ? place : new GitFolder(place, options)
  try {
    return await folder.run(args, options, programs)
  } catch (error) {
    if (!(error instanceof GitExecError) || errorCode(error.cause) === 'ENOENT') throw error
    const repository = refusedRepository(error, folder.path)
    if (repository === undefined || !(await repositoryTrust.call(repository))) throw error
    folder.forget()
    return await repeatInTrusted(repository, error, () => folder.run(args, options, programs), options.timeoutMs)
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
