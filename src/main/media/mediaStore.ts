import { createHash, randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import type { StoredImage } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { type Blob, blobUrl, MEDIA_STORE_FOLDERS, MEDIA_TYPES, parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorCode } from '../foundation/errorCode'
import { sniffMediaMime } from './sniffMediaMime'

export interface StoredFile extends Blob {
  readonly bytes: number
  readonly mtimeMs: number
}

export type MediaFiles = ReturnType<typeof createMediaFiles>

const UNFINISHED = '.tmp-'

/** The files of the media store: each lies there once, under the hash of its bytes. */
export function createMediaFiles(userDataDir: string) {
  const root = path.join(userDataDir, ...MEDIA_STORE_FOLDERS)
  const pathOf = ({ hash, ext }: Blob) => path.join(root, hash.slice(0, 2), hash + ext)

  /** Files come and go one at a time, so that none is taken away that somebody has just stored again. */
  const inTurn = createWorkQueue()

  async function keep(bytes: Uint8Array, mimeType: string): Promise<StoredImage> {
    const type = sniffMediaMime(bytes, mimeType)
    const ext = Object.keys(MEDIA_TYPES).find((name) => MEDIA_TYPES[name] === type)
    if (!ext) return throwIpcError('INVALID_PARAMS', `unsupported media type: ${mimeType}`)
    const blob = { hash: createHash('sha256').update(bytes).digest('hex'), ext }
    const file = pathOf(blob)
    const folder = path.dirname(file)
    await fs.mkdir(folder, { recursive: true, mode: 0o700 })
    await assertRealFolders(folder, userDataDir)
    const temporary = path.join(folder, UNFINISHED + randomUUID())
    try {
      await fs.writeFile(temporary, bytes, { flag: 'wx', flush: true, mode: 0o600 })
      // In the place of an older copy, too: the file is young again.
      await inTurn(() => fs.rename(temporary, file))
    } finally {
      await fs.rm(temporary, { force: true })
    }
    return { url: blobUrl(blob), filename: path.basename(file), path: file }
  }

  async function list(): Promise<{ readonly files: readonly StoredFile[]; readonly unfinished: readonly string[] }> {
    const files: StoredFile[] = []
    const unfinished: string[] = []
    for (const bucket of await namesIn(root)) {
      if (!/^[\da-f]{2}$/.test(bucket)) continue
      for (const name of await namesIn(path.join(root, bucket))) {
        const blob = parseBlobUrl(`marnu-media://blobs/${name}`)
        if (name.startsWith(UNFINISHED)) unfinished.push(path.join(root, bucket, name))
        if (!blob?.hash.startsWith(bucket)) continue
        const status = await fs.lstat(pathOf(blob)).catch(() => null) // it has just gone
        if (status?.isFile()) files.push({ ...blob, bytes: status.size, mtimeMs: status.mtimeMs })
      }
    }
    return { files, unfinished }
  }

  /** Answers false for a file that was stored again since then, or is gone. */
  function remove(blob: Blob, storedBefore: number): Promise<boolean> {
    return inTurn(async () => {
      const status = await fs.lstat(pathOf(blob)).catch(() => null) // gone
      if (!status?.isFile() || status.mtimeMs >= storedBefore) return false
      await fs.unlink(pathOf(blob))
      return true
    })
  }

  async function removeUnfinished(writtenBefore: number): Promise<void> {
    for (const file of (await list()).unfinished) {
      const status = await fs.lstat(file).catch(() => null) // it has its name by now
      if (status && status.mtimeMs < writtenBefore) await fs.rm(file, { force: true })
    }
  }

  return { pathOf, keep, list, remove, removeUnfinished }
}

/** A link among the folders would lead writes and removals elsewhere. */
async function assertRealFolders(folder: string, end: string): Promise<void> {
  for (let current = folder; current !== end; current = path.dirname(current)) {
    if (!(await fs.lstat(current)).isDirectory()) throw new Error(`not a folder of the media store: ${current}`)
  }
}

async function namesIn(folder: string): Promise<readonly string[]> {
  try {
    return await fs.readdir(folder)
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) return []
    throw error
  }
}
