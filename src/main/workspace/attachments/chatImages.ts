import { createHash, randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import type { StoredImage } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { blobUrl, MEDIA_STORE_FOLDERS, MEDIA_TYPES, parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import type { PageFileAnswer, PageFileRequest } from '../../../shell/types'
import type { PathGuard } from '../../foundation/requests'
import { MAX_SHOWN_PICTURE_BYTES } from './limits'

/** Pictures that a page may show from anywhere on this computer. */
const PICTURE_TYPES: Readonly<Record<string, string>> = {
  ...MEDIA_TYPES,
  '.jpeg': 'image/jpeg',
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.ico': 'image/x-icon',
  '.svg': 'image/svg+xml',
}

/** The pictures of the chat: each is kept once, under the hash of its bytes, and served to the pages. */
export function createChatImages(userDataDir: string, isPathAllowed: PathGuard) {
  const pathOfBlob = (hash: string, ext: string) =>
    path.join(userDataDir, ...MEDIA_STORE_FOLDERS, hash.slice(0, 2), hash + ext)

  async function ingestChatImageBuffer(buffer: Uint8Array, mimeType: string): Promise<StoredImage> {
    const ext = Object.keys(MEDIA_TYPES).find((name) => MEDIA_TYPES[name] === mimeType)
    if (!ext) return throwIpcError('INVALID_PARAMS', `unsupported image type: ${mimeType}`)
    const hash = createHash('sha256').update(buffer).digest('hex')
    const file = pathOfBlob(hash, ext)
    const temporary = path.join(path.dirname(file), `.tmp-${randomUUID()}`)
    await fs.mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
    try {
      await fs.writeFile(temporary, buffer, { flag: 'wx', flush: true, mode: 0o600 })
      await fs.rename(temporary, file)
    } finally {
      await fs.rm(temporary, { force: true })
    }
    return { url: blobUrl({ hash, ext }), filename: path.basename(file), path: file }
  }

  /** Answers the addresses that `shownAddressOf` makes. */
  async function serve({ path: name, query }: PageFileRequest): Promise<PageFileAnswer | null> {
    const blob = parseBlobUrl(`marnu-media://${name}`)
    if (blob) return answerPicture(pathOfBlob(blob.hash, blob.ext), 'private, max-age=31536000, immutable')
    const file = name === 'file' && query.get('path')
    if (!file) return null
    if (!isPathAllowed(file)) return { status: 403, headers: {}, body: new Uint8Array() }
    return answerPicture(file, 'no-cache')
  }

  return { ingestChatImageBuffer, serve }
}

async function answerPicture(file: string, caching: string): Promise<PageFileAnswer | null> {
  const type = PICTURE_TYPES[path.extname(file).toLowerCase()]
  if (!type) return null
  // Missing, closed, or written at this moment: the page shows that there is no picture.
  const body = await readBoundedFileFollowLinks(file, MAX_SHOWN_PICTURE_BYTES).catch(() => null)
  return body && { headers: { 'content-type': type, 'cache-control': caching }, body }
}
