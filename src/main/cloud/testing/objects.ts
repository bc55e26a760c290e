/*
 * Passes bytes between devices in two steps, all held in memory. A signed-in device states a size
 * and gets a key with an upload address; once the bytes are in, the same person can ask for a
 * download address. The routes check the token of whoever asks, while `answer` handles the raw
 * transfers and goes by the key alone. Both work on one map, where an entry stands without bytes
 * until `put` fills it.
 */
import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { type CloudState, type Person, type Routes, refuse } from './state'

const OBJECTS = '/api/device-link/objects'
const [PUT_PATH, GET_PATH] = ['/store/put', '/store/get']
/**
 * Counted from when the key is given out. It limits the upload only; reading does not look at it.
 */
const PUT_LIFETIME_MS = 10 * 60_000

interface StoredObject {
  readonly person: Person
  readonly size: number
  readonly until: number
  bytes?: Buffer
}

/** The store through which linked devices pass what is too large for the relay. */
export function objectStore(state: CloudState, urls: Readonly<Record<string, string | undefined>>) {
  const objects = new Map<string, StoredObject>()
  // Another person's key gives undefined just as an unknown one does, so the routes answer both
  // with the same 404.
  const own = (person: Person, key: unknown) => {
    const found = objects.get(String(key))
    return found?.person === person ? found : undefined
  }
  const routes: Routes = {
    [`POST ${OBJECTS}`]: (request) => {
      const asks = state.whoAsks(request)
      if (!asks) return refuse(401, 'UNAUTHORIZED')
      const size = Number(request.body.size)
      // A missing size becomes NaN and is refused here, as are 0 and 1.5. `put` relies on the size
      // being above zero: a broken upload counts as 0 bytes and so can never match.
      if (!Number.isSafeInteger(size) || size <= 0) return refuse(400, 'INVALID_SIZE')
      const key = randomUUID()
      objects.set(key, { person: asks.person, size, until: state.now() + PUT_LIFETIME_MS })
      return { body: { key, putUrl: `${urls[request.realm]}${PUT_PATH}?key=${key}` } }
    },
    [`POST ${OBJECTS}/read`]: (request) => {
      const asks = state.whoAsks(request)
      if (!asks) return refuse(401, 'UNAUTHORIZED')
      const { key } = request.body
      if (!own(asks.person, key)?.bytes) return refuse(404, 'NOT_FOUND')
      return { body: { getUrl: `${urls[request.realm]}${GET_PATH}?key=${key}` } }
    },
    [`DELETE ${OBJECTS}`]: (request) => {
      const asks = state.whoAsks(request)
      if (!asks) return refuse(401, 'UNAUTHORIZED')
      if (!own(asks.person, request.body.key)) return refuse(404, 'NOT_FOUND')
      objects.delete(String(request.body.key))
      return { body: {} }
    },
  }

  async function put(request: IncomingMessage, found: StoredObject): Promise<number> {
    const bytes = await buffer(request).catch(() => Buffer.alloc(0)) // the sender has gone
    // Checked after the body has been read, with no await before the bytes are stored, so of two
    // uploads at once the first to finish wins and the other gets 403.
    if (found.bytes || bytes.length !== found.size || state.now() > found.until) return 403
    found.bytes = bytes
    return 200
  }

  return {
    routes,
    /** By their keys, as they came: to be searched for what nobody may read there. */
    all: (): ReadonlyMap<string, Buffer> =>
      new Map([...objects].flatMap(([key, { bytes }]) => (bytes ? [[key, bytes]] : []))),
    /** Whoever knows an address may use it. False for a request that is none of its own. */
    async answer(request: IncomingMessage, response: ServerResponse, url: URL): Promise<boolean> {
      const found = objects.get(url.searchParams.get('key') ?? '')
      if (url.pathname === PUT_PATH && request.method === 'PUT') {
        response.writeHead(found ? await put(request, found) : 404).end()
        return true
      }
      // Nothing has been written to the response yet, so the caller can still answer it.
      if (url.pathname !== GET_PATH) return false
      const { bytes } = found ?? {}
      if (!bytes) {
        response.writeHead(404).end()
        return true
      }
      const [, start, end] = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '') ?? []
      // The end in the header is inclusive: "bytes=2-5" becomes subarray(2, 6), four bytes.
      // "bytes=2-" leaves the end empty and runs to the last byte.
      const part = bytes.subarray(Number(start ?? 0), end ? Number(end) + 1 : undefined)
      // `start` is still text here, so "bytes=0-" counts as a range too and gives 206.
      response.writeHead(start ? 206 : 200, { 'content-length': part.length }).end(part)
      return true
    },
  }
}
