import fs from 'node:fs/promises'
import path from 'node:path'
import { removeFileAndFolders } from '@marnu/host-files/emptyFolders'
import { bytesOfText } from '@marnu/maker-shared/diffs/byteText'
import { errorCode } from '../../foundation/errorCode'
import { fileAddress } from '../review/repository'

/** What stands at the place of a file. "blocked": the way there leads over a file or a link. */
export async function lookAtPlace(repoRoot: string, file: string): Promise<'free' | 'file' | 'blocked'> {
  const parents = file.split('/').slice(0, -1)
  for (let depth = 1; depth <= parents.length; depth++) {
    const parent = await statOf(repoRoot, parents.slice(0, depth).join('/'))
    if (!parent) return 'free'
    if (!parent.isDirectory()) return 'blocked'
  }
  const stat = await statOf(repoRoot, file)
  if (!stat) return 'free'
  return stat.isDirectory() ? 'blocked' : 'file'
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
