import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import type { ReadableStream } from 'node:stream/web'
import { isIpcError } from '@marnu/maker-shared/ipcErrors'
import { LRUCache } from 'lru-cache'
import type { PageFileAnswer } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { LOCAL_BUFFER_BYTES, LOCAL_CACHE_BYTES, MAX_REMOTE_IMAGE_BYTES, MAX_STREAM_ENTRIES } from './limits'
import { parseRemoteMediaUrl } from './remoteMediaUrl'
import type { RemoteMediaAccess, RemoteMediaOrigin } from './types'

export type * from './types'

interface LocalEntry {
  readonly kind: 'local'
  readonly bytes: Buffer
  readonly mimeType: string
}

interface StreamEntry {
  readonly kind: 'stream'
  readonly key: string
  readonly mimeType: string
  /** Answers that are being read. */
  inFlight: number
  lastAccess: number
}

type Entry = LocalEntry | StreamEntry

export interface RemoteMediaRequest {
  readonly url: string
  readonly range?: string | undefined
  readonly signal?: AbortSignal | undefined
}

export interface RemoteMediaOptions {
  readonly access: () => RemoteMediaAccess | null
  readonly maxStreamEntries?: number
  readonly now?: () => number
  readonly log: Pick<Logger, 'debug' | 'warn'>
}

export type RemoteMedia = ReturnType<typeof createRemoteMedia>

/** Shows what lies on linked devices and hosts. Small media stay in memory, large ones where they are. */
export function createRemoteMedia(options: RemoteMediaOptions) {
  const { access, maxStreamEntries = MAX_STREAM_ENTRIES, now = Date.now, log } = options
  const small = new LRUCache<string, LocalEntry>({
    maxSize: LOCAL_CACHE_BYTES,
    sizeCalculation: ({ bytes }) => bytes.length + 1,
  })
  const large = new Map<string, StreamEntry>()
  const fetching = new Map<string, Promise<Entry>>()

  async function readThere(origin: RemoteMediaOrigin, url: string): Promise<Entry> {
    const way = access()
    if (!way) throw new Error('nobody leads to other devices')
    const found = await way.readRemoteDeviceFile(origin, url, { maxPeerBytes: LOCAL_BUFFER_BYTES })
    if ('bytes' in found) return { kind: 'local', ...found }
    return { kind: 'stream', ...found, inFlight: 0, lastAccess: now() }
  }

  /** Two that ask for the same at once get the same. */
  function fetchAndCache(origin: RemoteMediaOrigin, url: string): Promise<Entry> {
    const key = JSON.stringify([origin, url])
    const known = small.get(key) ?? large.get(key)
    if (known) return Promise.resolve(known)
    const read = async () => {
      const entry = await readThere(origin, url)
      if (fetching.get(key) !== running) {
        if (entry.kind === 'stream') access()?.closeMediaStream(entry.key)
        throw new Error('the data owner has changed')
      }
      if (entry.kind === 'local') small.set(key, entry)
      else large.set(key, entry)
      evictStreamsIfNeeded()
      return entry
    }
    const running = fetching.get(key) ?? Promise.resolve().then(read)
    fetching.set(key, running)
    running.finally(() => fetching.get(key) === running && fetching.delete(key)).catch(() => {}) // told to whoever asked
    return running
  }

  function evictStreamsIfNeeded(): void {
    const idle = [...large].filter(([, { inFlight }]) => inFlight === 0)
    const tooMany = Math.max(0, large.size - maxStreamEntries)
    const oldest = idle.sort(([, a], [, b]) => a.lastAccess - b.lastAccess).slice(0, tooMany)
    for (const [name, { key }] of oldest) {
      large.delete(name)
      access()?.closeMediaStream(key)
      log.debug(`evicted stream entry (count cap) key=${key}`)
    }
  }

  async function serveStream(entry: StreamEntry, { range, signal }: RemoteMediaRequest): Promise<PageFileAnswer> {
    entry.inFlight++
    entry.lastAccess = now()
    const uncount = () => {
      entry.inFlight--
      evictStreamsIfNeeded()
    }
    const way = access()
    const upstream = await (way
      ? way.openMediaStream(entry.key, range, signal)
      : Promise.reject(new Error('nobody leads to other devices'))
    ).catch((error) => {
      uncount()
      throw error
    })
    const { status, headers } = upstream
    // It is opened again for the next one who asks.
    if (status === 404 || status === 410) forget(entry)
    const passed = ['content-range', 'content-length'].flatMap((name) => {
      const value = headers.get(name)
      return value ? [[name, value]] : []
    })
    const about = { ...mediaHeaders(entry.mimeType), ...Object.fromEntries(passed) }
    if (!upstream.body) {
      uncount()
      return { status, headers: about, body: new Uint8Array() }
    }
    const body = Readable.fromWeb(upstream.body as ReadableStream)
    body.once('close', uncount)
    return { status, headers: about, body }
  }

  function forget(gone: StreamEntry): void {
    for (const [key, entry] of large) if (entry === gone) large.delete(key)
  }

  /** Null for an address that names no medium elsewhere. */
  async function serve(request: RemoteMediaRequest): Promise<PageFileAnswer | null> {
    const medium = parseRemoteMediaUrl(request.url)
    if (!medium) return null
    try {
      const entry = await fetchAndCache(medium.origin, medium.origUrl)
      return entry.kind === 'local' ? serveLocal(entry, request.range) : await serveStream(entry, request)
    } catch (error) {
      log.warn('a medium elsewhere can not be shown', { error: errorText(error) })
      const isGone = isIpcError(error) && error.code === 'NOT_FOUND'
      return { status: isGone ? 404 : 502, headers: {}, body: new Uint8Array() }
    }
  }

  return {
    serve,
    /** For whoever needs the picture itself and not only to show it. */
    async fetchRemoteMediaImageBytes(url: string): Promise<{ readonly buffer: Buffer; readonly mimeType: string }> {
      const missing: PageFileAnswer = { status: 404, headers: {}, body: new Uint8Array() }
      const { status = 200, headers, body } = (await serve({ url })) ?? missing
      const stream = body instanceof Readable ? body : undefined
      if (status >= 300) {
        stream?.destroy()
        throw new Error(`remote media fetch failed: HTTP ${status}`)
      }
      const bytes = stream ? await collect(stream) : Buffer.from(body as Uint8Array)
      if (!bytes.length) throw new Error('remote media fetch failed: empty body')
      if (bytes.length > MAX_REMOTE_IMAGE_BYTES) throw tooLarge()
      return { buffer: bytes, mimeType: headers['content-type'] ?? 'application/octet-stream' }
    },
    dispose() {
      small.clear()
      fetching.clear()
      for (const { key } of large.values()) access()?.closeMediaStream(key)
      large.clear()
    },
  }
}

const tooLarge = () => new Error(`remote media fetch failed: more than ${MAX_REMOTE_IMAGE_BYTES} bytes`)

/** Ends the source as soon as it is too long. */
function collect(stream: Readable): Promise<Buffer> {
  let length = 0
  const counted = stream.map((piece: Buffer) => {
    length += piece.length
    if (length > MAX_REMOTE_IMAGE_BYTES) throw tooLarge()
    return piece
  })
  return buffer(counted)
}

const mediaHeaders = (mimeType: string) => ({
  'content-type': mimeType,
  'accept-ranges': 'bytes',
  'cache-control': 'no-cache',
})

function serveLocal({ bytes, mimeType }: LocalEntry, rangeHeader: string | undefined): PageFileAnswer {
  const range = readRemoteRange(rangeHeader, bytes.length)
  const body = range ? bytes.subarray(range.start, range.end + 1) : bytes
  const headers = { ...mediaHeaders(mimeType), 'content-length': String(body.length) }
  if (!range) return { status: 200, headers, body }
  const place = `bytes ${range.start}-${range.end}/${bytes.length}`
  return { status: 206, headers: { ...headers, 'content-range': place }, body }
}

/** A range that doesn't fit is passed over, and the whole is answered. */
function readRemoteRange(header: string | undefined, size: number) {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? []
  if (!first && !(Number(last) > 0)) return undefined
  const start = first ? Number(first) : Math.max(0, size - Number(last))
  const end = first && last ? Number(last) : size - 1
  return end < size && start <= end ? { start, end } : undefined
}
