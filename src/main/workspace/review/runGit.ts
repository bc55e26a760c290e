import { textOfBytes } from '@marnu/maker-shared/diffs/byteText'
import { errorCode } from '../../foundation/errorCode'
import { GitExecError, type GitFolder, gitExecBytes, type ProgramsOf } from '../git'

export interface GitRunOptions {
  readonly cwd: string
  /** The same place, where several runs belong together. */
  readonly folder?: GitFolder
  readonly programs?: ProgramsOf
  readonly stdin?: string | Uint8Array
  /** A run that writes more fails. */
  readonly maxStdoutBytes?: number
  /** Exit codes that are no failure; only 0 unless named. */
  readonly allowedExitCodes?: readonly number[]
  readonly timeoutMs?: number
  readonly extraEnv?: Readonly<Record<string, string>>
}

interface GitRunFailure {
  readonly args: readonly string[]
  readonly cwd: string
  readonly exitCode: number | null
  readonly stdout?: string
  readonly stderr?: string
  readonly cause?: Error
  /** For failures that are not git's own. */
  readonly message?: string
}

/** A failed run of git in a repository that is being reviewed. */
export class GitRunError extends Error {
  override readonly name = 'GitRunError'
  readonly args: readonly string[]
  readonly cwd: string
  readonly exitCode: number | null
  readonly stdout: string
  readonly stderr: string

  constructor({ args, cwd, exitCode, stdout = '', stderr = '', cause, message }: GitRunFailure) {
    const ending = exitCode === null ? '' : ` with exit code ${exitCode}`
    const detail = stderr.trim() || cause?.message || '<no stderr>'
    super(message ?? `git ${args.join(' ')} failed${ending}: ${detail}`, { cause })
    this.args = args
    this.cwd = cwd
    this.exitCode = exitCode
    this.stdout = stdout
    this.stderr = stderr
  }
}

/** Runs git and answers what it wrote as text that keeps every byte (see `textOfBytes`). */
export async function runGit(args: readonly string[], options: GitRunOptions) {
  const { stdout, stderr } = await runGitBuffer(args, options)
  return { stdout: textOfBytes(stdout), stderr }
}

export async function runGitBuffer(args: readonly string[], options: GitRunOptions) {
  const { cwd, folder = cwd, stdin, maxStdoutBytes, timeoutMs, extraEnv, programs, allowedExitCodes = [] } = options
  try {
    const { stdout, stderr } = await gitExecBytes(args, folder, {
      ...(programs && { programs }),
      ...(stdin !== undefined && { input: stdin }),
      ...(maxStdoutBytes !== undefined && { maxOutputBytes: maxStdoutBytes }),
      ...(timeoutMs !== undefined && { timeoutMs }),
      ...(extraEnv && { extraEnv }),
    })
    return { stdout, stderr: stderr.toString() }
  } catch (error) {
    if (!(error instanceof GitExecError)) throw error
    const { exitCode = null, stdout, stderr } = error
    if (exitCode !== null && allowedExitCodes.includes(exitCode)) return { stdout: Buffer.from(stdout), stderr }
    const cause = error.cause instanceof Error ? error.cause : undefined
    throw new GitRunError({ args, cwd, exitCode, stdout, stderr, ...(cause && { cause }) })
  }
}

/** There is no program "git". A folder that is missing looks much the same, so ask only where the folder exists. */
export function isGitMissingError(error: unknown): boolean {
  return error instanceof GitRunError && error.exitCode === null && errorCode(error.cause) === 'ENOENT'
}

/** What to tell the user about a failure: git's own words where there are any. */
export function gitErrorText(error: unknown): string {
  if (error instanceof GitRunError && error.stderr.trim()) return error.stderr.trim()
  return error instanceof Error ? error.message : String(error)
}
