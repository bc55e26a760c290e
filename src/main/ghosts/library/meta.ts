import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably, syncFolder } from '@marnu/host-files/durableFiles'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { errorCode } from '../../foundation/errorCode'

/** The host's own folder in each Library. No plug-in can name it. */
export const META_DIR = '.marnu-library'

export interface LibraryMeta {
  readonly version: 1
  readonly ghostId: string
  readonly createdAt: number
  /** Its plug-in was removed. Installed anew, it finds everything again. */
  readonly orphaned?: unknown
}

const fileOf = (root: string) => path.join(root, META_DIR, 'meta.json')

/** Null where no Library was made yet. Throws for one that can't be told from another's. */
export async function readLibraryMeta(root: string): Promise<LibraryMeta | null> {
  const text = await readFile(fileOf(root), 'utf8').catch((error) => {
    if (errorCode(error) !== 'ENOENT') throw error
    return null
  })
  if (text === null) return null
  const meta = parseJsonRecord(text)
  if (meta?.version !== 1 || typeof meta.createdAt !== 'number' || typeof meta.ghostId !== 'string') {
    throw new Error('library meta is invalid')
  }
  return { version: 1, ghostId: meta.ghostId, createdAt: meta.createdAt, ...(meta.orphaned ? { orphaned: true } : {}) }
}

export async function writeLibraryMeta(root: string, meta: LibraryMeta): Promise<void> {
  await replaceFileDurably(fileOf(root), JSON.stringify(meta))
  await syncFolder(path.dirname(fileOf(root)))
}
