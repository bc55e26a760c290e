import { constants } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import path from 'node:path'
import { isNetworkPath } from '@marnu/host-files/places'
import { MEDIA_TYPES, parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import type { PageFileAnswer, PageFileRequest } from '../../shell/types'
import type { PathGuard } from '../foundation/requests'
import { MAX_SHOWN_PICTURE_BYTES } from './limits'
import type { MediaFiles } from './mediaStore'
import type { RemoteMediaRequest } from './remote'

/** What a page may show from anywhere on this computer. */
const SHOWN_TYPES: Readonly<Record<string, string>> = {
  ...MEDIA_TYPES,
  '.jpeg': 'image/jpeg',
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.ico': 'image/x-icon',
  '.svg': 'image/svg+xml',
  '.oga': 'audio/ogg',
  '.opus': 'audio/ogg',
  '.flac': 'audio/flac',
  '.aac': 'audio/aac',
  '.m4v': 'video/mp4',
  '.ogv': 'video/ogg',
}

/** How a page gets what the file holds; undefined for what it can't show. */
export const shownTypeOf = (file: string): string | undefined => SHOWN_TYPES[path.extname(file).toLowerCase()]

/** Most pictures come in one piece. */
const CHUNK_BYTES = 1024 * 1024

export type ShowRemoteMedia = (request: RemoteMediaRequest) => Promise<PageFileAnswer | null>

/** Answers the addresses that `shownAddressOf` makes. */
export function createMediaServer(
  files: Pick<MediaFiles, 'pathOf'>,
  isPathAllowed: PathGuard,
  showRemote: ShowRemoteMedia,
) {
  return async ({ path: name, query, range, signal }: PageFileRequest): Promise<PageFileAnswer | null> => {
    const url = name === 'remote' && query.get('url')
    if (url) return showRemote({ url, range, signal })
    const blob = parseBlobUrl(`marnu-media://${name}`)
    if (blob) return answerFile(files.pathOf(blob), 'private, max-age=31536000, immutable', range)
    const file = name === 'file' && query.get('path')
    if (!file) return null
    if (isNetworkPath(file) || !isPathAllowed(file)) return { status: 403, headers: {}, body: new Uint8Array() }
    return answerFile(file, 'no-cache', range)
  }
}

async function answerFile(
  file: string,
  caching: string,
  rangeHeader: string | undefined,
): Promise<PageFileAnswer | null> {
  const type = shownTypeOf(file)
  if (!type) return null
  // A named pipe would otherwise wait for its writer.
  const handle = await open(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)).catch(() => null)
  if (!handle) return null // missing or closed: the page shows that there is nothing
  const answer = await answerOpen(handle, type, rangeHeader).catch(() => null)
  if (!answer || answer.body instanceof Uint8Array) await handle.close()
  return answer && { ...answer, headers: { ...answer.headers, 'cache-control': caching } }
}

async function answerOpen(
  handle: FileHandle,
  type: string,
  rangeHeader: string | undefined,
): Promise<PageFileAnswer | null> {
  const status = await handle.stat()
  const { size } = status
  if (!status.isFile() || (type.startsWith('image/') && size > MAX_SHOWN_PICTURE_BYTES)) return null
  return answerPart(handle, size, type, rangeHeader)
}

/** An open file, or the part of it that is asked for. The handle closes with a body that is a stream. */
export function answerPart(
  handle: FileHandle,
  size: number,
  type: string,
  rangeHeader: string | undefined,
): PageFileAnswer {
  const headers = { 'content-type': type, 'accept-ranges': 'bytes' }
  const range = readMediaRange(rangeHeader, size)
  if (range === 'unsatisfiable') {
    return { status: 416, headers: { ...headers, 'content-range': `bytes */${size}` }, body: new Uint8Array() }
  }
  const { start, end } = range ?? { start: 0, end: size - 1 }
  const length = { ...headers, 'content-length': String(end - start + 1) }
  const body = size ? handle.createReadStream({ start, end, highWaterMark: CHUNK_BYTES }) : new Uint8Array()
  if (!range) return { headers: length, body }
  return { status: 206, headers: { ...length, 'content-range': `bytes ${start}-${end}/${size}` }, body }
}

/** One range; what asks for several, or for none that can be read, gets the whole file. */
export function readMediaRange(
  header: string | undefined,
  size: number,
): { readonly start: number; readonly end: number } | 'unsatisfiable' | undefined {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? []
  if (!first && !(Number(last) > 0)) return undefined
  if (!first) return size ? { start: Math.max(0, size - Number(last)), end: size - 1 } : 'unsatisfiable'
  const start = Number(first)
  const end = last ? Math.min(Number(last), size - 1) : size - 1
  return start >= size || start > end ? 'unsatisfiable' : { start, end }
}
