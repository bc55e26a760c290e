import fs from 'node:fs/promises'
import path from 'node:path'
import { joinBytes } from '@marnu/host-files/bytePaths'
import { MANAGED_WORKTREE_DIR_NAMES } from '@marnu/maker-shared/managedWorktrees'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { gitExecBytes } from '../git'

/** Names in its patterns, as in a .gitignore, the untracked files that a new worktree gets as well: local settings say. */
const INCLUDE_FILE = '.worktreeinclude'
/** Settings of the agents, which many projects keep out of git. */
const AGENT_FOLDERS = ['.claude', '.quend']
/** Worktrees that an agent made for itself. */
const LEFT_OUT = ['.claude/worktrees/']
/** With more than this, none of them are copied: half a folder of packages is a broken one. */
const MAX_COPIED_FILES = 300_000
const COPIED_AT_ONCE = 16

interface CopyOptions {
  readonly log: Logger
  readonly onLacking?: () => void
  readonly signal?: AbortSignal
  readonly maxFiles?: number
}

/** Copies the untracked files that work in a worktree needs. What the worktree has already stays as it is. */
export async function copyLocalFiles(
  baseRepo: string,
  worktree: string,
  { log, onLacking, signal, maxFiles = MAX_COPIED_FILES }: CopyOptions,
): Promise<void> {
  const lists = [
    ['--', ...AGENT_FOLDERS],
    [
      '--ignored',
      `--exclude-from=${INCLUDE_FILE}`,
      '--',
      '.',
      ...MANAGED_WORKTREE_DIR_NAMES.map((name) => `:!${name}`),
    ],
  ]
  for (const list of lists) {
    try {
      if (list.includes('--ignored') && !(await exists(path.join(baseRepo, INCLUDE_FILE)))) continue
      const { stdout } = await gitExecBytes(['ls-files', '-z', '--others', ...list], baseRepo)
      const files = splitNames(stdout).filter(
        (name) => !name.toString().endsWith('/') && !LEFT_OUT.some((start) => name.toString().startsWith(start)),
      )
      if (files.length > maxFiles) throw new Error(`there are ${files.length} of them`)
      for (let from = 0; from < files.length && !signal?.aborted; from += COPIED_AT_ONCE) {
        const some = files.slice(from, from + COPIED_AT_ONCE)
        await Promise.all(some.map((file) => copyMissing(baseRepo, worktree, file)))
      }
    } catch (error) {
      log.warn(`a worktree goes without some of the project's local files: ${errorText(error)}`, { worktree })
      onLacking?.()
    }
  }
}

/** What git writes with `-z`. Names are bytes: not every file system insists on text. */
export function splitNames(output: Buffer): Buffer[] {
  const names: Buffer[] = []
  for (let start = 0, end = output.indexOf(0); end >= 0; start = end + 1, end = output.indexOf(0, start)) {
    names.push(output.subarray(start, end))
  }
  return names
}

/** The same as text that keeps every byte, one character each. */
export const splitByteNames = (output: Buffer): string[] => splitNames(output).map((name) => name.toString('latin1'))

/** Copies a file, or a link as it is, unless something stands in its place. True when it did. */
export async function copyMissing(from: string, to: string, file: Buffer): Promise<boolean> {
  const target = joinBytes(to, file)
  if (!(await makeFolders(to, file)) || (await exists(target))) return false
  const source = joinBytes(from, file)
  if ((await fs.lstat(source)).isSymbolicLink()) await fs.symlink(await fs.readlink(source, 'buffer'), target)
  else await fs.copyFile(source, target, fs.constants.COPYFILE_EXCL | fs.constants.COPYFILE_FICLONE)
  return true
}

/** False when one of them is a link there: it may lead anywhere. */
export async function makeFolders(root: string, file: Buffer): Promise<boolean> {
  for (let end = file.indexOf('/'); end >= 0; end = file.indexOf('/', end + 1)) {
    const folder = joinBytes(root, file.subarray(0, end))
    const found = await fs.lstat(folder).catch(() => null)
    if (found && !found.isDirectory()) return false
    if (found) continue
    await fs.mkdir(folder).catch(async (error) => {
      // Another file that belongs there may come at the same time.
      if (errorCode(error) !== 'EEXIST' || !(await fs.lstat(folder)).isDirectory()) throw error
    })
  }
  return true
}

/** Whether something stands there, if only a link that leads nowhere. Fails when that can't be told. */
export async function exists(file: string | Buffer): Promise<boolean> {
  try {
    await fs.lstat(file)
    return true
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return false
    throw error
  }
}
