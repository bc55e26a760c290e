import fs from 'node:fs/promises'
import { joinBytes } from '@marnu/host-files/bytePaths'
import type { ReviewScope } from '@marnu/maker-shared/channels'
import { bytesOfText, hasRawBytes } from '@marnu/maker-shared/diffs/byteText'
import { GitFolder } from '../git'
import { GIT_WRITE_MAX_STDOUT_BYTES, READ_TIMEOUT_MS, WRITE_TIMEOUT_MS } from './limits'
import { type GitRunOptions, runGit, runGitBuffer } from './runGit'

type RunOptions = Omit<GitRunOptions, 'cwd'>

/** A repository under review. One on another host would run git and read files there. */
export interface Repository {
  readonly root: string
  /** For the app's own looks: takes no lock, runs no hook and writes nothing. */
  read(args: readonly string[], options?: RunOptions): Promise<string>
  readBytes(args: readonly string[], options?: RunOptions): Promise<Buffer>
  /** For what the user does: with his locks, hooks and signing. */
  write(args: readonly string[], options?: RunOptions): Promise<{ readonly stdout: string; readonly stderr: string }>
  /** The same for these files, whatever they are called. Without any nothing runs. */
  writePaths(args: readonly string[], paths: readonly string[]): Promise<void>
}

export const repositoryOf = ({ repoRoot }: ReviewScope): Repository | null =>
  repoRoot === null ? null : openRepository(repoRoot)

/** For one look, or one thing that the user does. */
export function openRepository(root: string): Repository {
  const folder = new GitFolder(root, { timeoutMs: READ_TIMEOUT_MS })
  const reading = (options: RunOptions): GitRunOptions => ({
    timeoutMs: READ_TIMEOUT_MS,
    ...options,
    cwd: root,
    folder,
    extraEnv: { ...options.extraEnv, GIT_OPTIONAL_LOCKS: '0' },
  })
  const write: Repository['write'] = (args, options = {}) =>
    runGit(args, {
      timeoutMs: WRITE_TIMEOUT_MS,
      maxStdoutBytes: GIT_WRITE_MAX_STDOUT_BYTES,
      ...options,
      cwd: root,
      folder,
      programs: 'ordered',
    })
  return {
    root,
    read: async (args, options = {}) => (await runGit([LITERAL_PATHS, ...args], reading(options))).stdout,
    readBytes: async (args, options = {}) => (await runGitBuffer([LITERAL_PATHS, ...args], reading(options))).stdout,
    write,
    async writePaths(args, paths) {
      if (!paths.length) return
      const stdin = bytesOfText(paths.map((path) => `${path}\0`).join(''))
      await write([LITERAL_PATHS, ...args, '--pathspec-from-file=-', '--pathspec-file-nul'], { stdin })
    },
  }
}

/** A name such as ":(top)x" or "*.ts" is that file and nothing else. Hooks would inherit this, so commits go without. */
const LITERAL_PATHS = '--literal-pathspecs'

/**
 * Limits a run to these files. A name with bytes that no argument can carry gives no limit: the caller picks his files
 * from the output.
 */
export function pathArguments(paths: readonly string[]): readonly string[] {
  return !paths.length || paths.some(hasRawBytes) ? [] : ['--', ...paths]
}

/** Where a file of the repository lies. The bytes of its name stay what they are. */
export function fileAddress(root: string, path: string): Buffer {
  return joinBytes(root, bytesOfText(path))
}

export class RepoContainedPathError extends Error {
  override readonly name = 'RepoContainedPathError'
  readonly code: 'missing' | 'outside'
  constructor(code: 'missing' | 'outside') {
    super(code === 'missing' ? 'File does not exist in the working tree' : 'File resolves outside the repository')
    this.code = code
  }
}

/** Where a file really lies. Fails when a link leads out of the repository. */
export async function resolveRepoContainedRealPath(root: string, path: string): Promise<Buffer> {
  const realRoot = await fs.realpath(root, 'buffer')
  const real = await fs.realpath(fileAddress(root, path), 'buffer').catch(() => {
    throw new RepoContainedPathError('missing')
  })
  if (!isWithin(realRoot, real)) throw new RepoContainedPathError('outside')
  return real
}

function isWithin(folder: Buffer, file: Buffer): boolean {
  const last = folder.at(-1)
  const isRoot = last === SLASH || last === BACKSLASH
  const next = file[folder.length]
  const isInside = file.length === folder.length || isRoot || next === SLASH || next === BACKSLASH
  return isInside && file.subarray(0, folder.length).equals(folder)
}
const SLASH = '/'.charCodeAt(0)
const BACKSLASH = process.platform === 'win32' ? '\\'.charCodeAt(0) : SLASH

/** The beginning of a file in the working tree. */
export async function readReviewWorktreePrefix(root: string, path: string, byteCount: number): Promise<Buffer> {
  const file = await fs.open(await resolveRepoContainedRealPath(root, path), 'r')
  try {
    // A pipe or device would never end.
    const { size } = await file.stat().then((stat) => (stat.isFile() ? stat : { size: 0 }))
    const buffer = Buffer.alloc(Math.min(size, byteCount))
    let length = 0
    while (length < buffer.length) {
      const { bytesRead } = await file.read(buffer, length, buffer.length - length, length)
      if (!bytesRead) break
      length += bytesRead
    }
    return buffer.subarray(0, length)
  } finally {
    await file.close()
  }
}
