import fs from 'node:fs/promises'
import path from 'node:path'
import { removeFileAndFolders } from '@marnu/host-files/emptyFolders'
import { bytesOfText, textOfBytes } from '@marnu/maker-shared/diffs/byteText'
import { errorCode } from '../../foundation/errorCode'
import { fileAddress } from '../review/repository'
import type { SkippedFile } from './filePlan'

const NONE: ReadonlySet<string> = new Set()

/**
 * What stands at the place of a file, once others have gone. "blocked": a folder, or the way there leads over a file or a
 * link.
 */
export async function lookAtPlace(
  repoRoot: string,
  file: string,
  going: ReadonlySet<string> = NONE,
): Promise<'free' | 'file' | 'blocked'> {
  const parents = file.split('/').slice(0, -1)
  for (let depth = 1; depth <= parents.length; depth++) {
    const folder = parents.slice(0, depth).join('/')
    const parent = await statOf(repoRoot, folder)
    if (!parent) return 'free'
    if (!parent.isDirectory()) return going.has(folder) ? 'free' : 'blocked'
  }
  const stat = await statOf(repoRoot, file)
  if (!stat) return 'free'
  if (!stat.isDirectory()) return 'file'
  return going.size > 0 && (await goesWith(repoRoot, file, going)) ? 'free' : 'blocked'
}

/** Whether nothing is left of a folder once these files have gone. */
async function goesWith(repoRoot: string, folder: string, going: ReadonlySet<string>): Promise<boolean> {
  const entries = await fs.readdir(fileAddress(repoRoot, folder), { withFileTypes: true, encoding: 'buffer' })
  for (const entry of entries) {
    const file = `${folder}/${textOfBytes(entry.name)}`
    if (entry.isDirectory() ? !(await goesWith(repoRoot, file, going)) : !going.has(file)) return false
  }
  return entries.length > 0
}

/** Of the files that no savepoint keeps, those that have changed, come or gone since a moment. */
export async function listSkippedSince(
  repoRoot: string,
  skipped: readonly SkippedFile[],
  time: number,
): Promise<readonly SkippedFile[]> {
  const found: SkippedFile[] = []
  for (const file of skipped) {
    if (file.reason !== 'ignored-os-metadata' && (await lastChange(repoRoot, file.path)) >= time) found.push(file)
  }
  return found
}

export async function haveChangedSince(repoRoot: string, files: readonly string[], time: number): Promise<boolean> {
  for (const file of files) if ((await lastChange(repoRoot, file)) >= time) return true
  return false
}

/** Of a file that is gone the folder tells. */
async function lastChange(repoRoot: string, file: string): Promise<number> {
  const stat = await statOf(repoRoot, file)
  if (stat) return Math.max(stat.mtimeMs, stat.ctimeMs)
  return file === '.' ? 0 : lastChange(repoRoot, path.posix.dirname(file))
}

/** Takes the file away, and the folders that nothing is left in. */
export async function removeFile(repoRoot: string, file: string): Promise<void> {
  if ((await lookAtPlace(repoRoot, file)) === 'file') await removeFileAndFolders(repoRoot, bytesOfText(file))
}

/** Puts the file of this name below `folder` in its place. A crash leaves the old one or the new one, never a part. */
export async function replaceFile(repoRoot: string, file: string, folder: string): Promise<void> {
  const finished = fileAddress(path.join(repoRoot, folder), file)
  if ((await fs.lstat(finished)).isFile()) {
    const handle = await fs.open(finished, 'r+')
    await handle.sync().finally(() => handle.close())
  }
  await fs.mkdir(fileAddress(repoRoot, file.split('/').slice(0, -1).join('/')), { recursive: true })
  await fs.rename(finished, fileAddress(repoRoot, file))
}

async function statOf(repoRoot: string, file: string) {
  try {
    return await fs.lstat(fileAddress(repoRoot, file))
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) return undefined
    throw error
  }
}
