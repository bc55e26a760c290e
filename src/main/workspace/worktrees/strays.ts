import fs from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from '../../foundation/errorCode'
import { removeTree } from '../../foundation/removeTree'
import type { Logger } from '../../foundation/types'
import { inFolder, listTree, toBytes } from './archive/archivedTree'
import type { ManagedWorktree } from './types'
import { exists, makeFolders } from './worktreeFiles'

// Who still has a file of a worktree open, or watches it, makes its folder anew when it is gone and writes there: an
// editor, a build. Such a folder is no worktree, and git would take it for a part of the main folder.

type Place = Pick<ManagedWorktree, 'path' | 'generation'>

export const isInPlace = ({ path: worktree }: Pick<ManagedWorktree, 'path'>) => exists(path.join(worktree, '.git'))

const folderOf = ({ path: worktree, generation }: Place) => path.join(path.dirname(worktree), '.strays', generation)

/** Leaves the name of the worktree to the worktree. */
export async function setStraysAside(meta: Place): Promise<void> {
  if (!(await exists(meta.path)) || (await isInPlace(meta))) return
  await fs.mkdir(folderOf(meta), { recursive: true })
  await fs.rename(meta.path, path.join(folderOf(meta), String(Date.now())))
}

/** Puts the files where they would lie if the worktree had never been gone. */
export async function bringStraysBack(meta: Place, log: Logger): Promise<void> {
  const folder = folderOf(meta)
  if (!(await exists(folder))) return
  for (const name of (await fs.readdir(folder)).sort()) {
    const files = await moveFiles(path.join(folder, name), meta.path)
    if (!files.length) continue
    const left = `${folder}.${name}`
    await fs.rename(path.join(folder, name), left)
    log.warn('files that were written while a worktree was gone have no place in it', { left, files })
  }
  await forgetStrays(meta)
}

/** For a worktree that will not come back. */
export async function forgetStrays(meta: Place): Promise<void> {
  await removeTree(folderOf(meta))
  await fs.rmdir(path.dirname(folderOf(meta))).catch(() => undefined) // it holds others, or was never there
}

/** The names of such files; bytes, one character each. */
export async function listStrays(meta: Place): Promise<readonly string[]> {
  const folders = (await exists(folderOf(meta)))
    ? (await fs.readdir(folderOf(meta))).map((name) => path.join(folderOf(meta), name))
    : []
  if ((await exists(meta.path)) && !(await isInPlace(meta))) folders.push(meta.path)
  const entries = (await Promise.all(folders.map((folder) => listTree(folder)))).flat()
  return [...new Set(entries.flatMap(({ name, kind }) => (kind === 'directory' ? [] : name)))]
}

/** Answers the files that stay, since a folder has their place, or a link leads there. */
async function moveFiles(from: string, to: string): Promise<readonly string[]> {
  const left: string[] = []
  for (const { name, kind } of await listTree(from)) {
    if (kind === 'directory') continue
    const isMoved =
      (await makeFolders(to, toBytes(name))) && (await takePlace(inFolder(from, name), inFolder(to, name)))
    if (!isMoved) left.push(name)
  }
  return left
}

async function takePlace(source: Buffer, target: Buffer): Promise<boolean> {
  try {
    await fs.rename(source, target)
    return true
  } catch (error) {
    if (errorCode(error) === 'EISDIR') return false
    throw error
  }
}
