/*
 * Lets pages show pictures, sound and films that lie on another device. A file up to the caller's
 * limit is read whole and closed again; a larger one stays open under a random key, and a player
 * then streams ranges of it by that key until the stream is closed. The map of open streams ties
 * these calls together. If the other side has ended a file in the meantime, the next read opens it
 * anew.
 */
import { randomUUID } from 'node:crypto'
import { pathOfFileAddress } from '@marnu/maker-shared/fileAddress'
import { isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { timeLimit } from '../../foundation/timeLimit'
import { createTurns } from '../../foundation/turns'
import { readMediaRange, shownTypeOf } from '../../media'
import type { RemoteMediaAccess } from '../../media/types'
import { SMALL_PART_BYTES } from './limits'
import type { createTransfers, FileThere } from './transfers'

/** For a page that waits for a picture. */
const OPEN_LIMIT_MS = 60_000
const MEDIA_AT_ONCE = 6
/** A player begins with little, and asks from another place as soon as somebody seeks. */
const STREAM_PART_BYTES = 4 * SMALL_PART_BYTES

interface OpenMedium {
  readonly peer: string
  readonly url: string
  readonly mimeType: string
  readonly size: number
  /**
   * Replaced when the file has to be opened again, so readers take it from here each time.
   */
  there: Promise<FileThere>
}

/** Pictures, sound and films of other computers, as the pages show them. */
export function createRemoteMediaAccess({ openThere }: Pick<ReturnType<typeof createTransfers>, 'openThere'>) {
  const streams = new Map<string, OpenMedium>()
  /** A conversation can show a hundred pictures at once. */
  const inTurn = createTurns(MEDIA_AT_ONCE)

  /** It may have ended there, since nobody has read it for a long time. */
  async function readPart(medium: OpenMedium, offset: number, length: number, signal: AbortSignal) {
    const { there } = medium
    try {
      return await (await there).read({ offset, length }, signal)
    } catch (error) {
      if (!isIpcError(error) || error.code !== 'NOT_FOUND') throw error
      // Two reads can fail on the same opening. The first replaces it, and the second finds
      // another promise here and waits for that one instead of opening the file once more.
      if (medium.there === there) medium.there = openThere(medium.peer, medium.url, timeLimit(OPEN_LIMIT_MS))
      const again = await medium.there
      // With another size it is no longer the same content, and the headers already sent promise
      // the old length.
      if (again.size !== medium.size) throw error
      return again.read({ offset, length }, signal)
    }
  }

  return {
    async readRemoteDeviceFile(origin, url, { maxPeerBytes }) {
      if (origin.kind !== 'device')
        return throwIpcError('UNSUPPORTED_CAPABILITY', 'files of SSH hosts can’t be reached')
      const { deviceId: peer } = origin
      // What it claims to be would count for pages of this computer.
      const mimeType = shownTypeOf(pathOfFileAddress(url) ?? url)
      if (!mimeType) return throwIpcError('INVALID_PARAMS', 'no page shows such a file')
      return inTurn(async () => {
        const limit = timeLimit(OPEN_LIMIT_MS)
        const there = await openThere(peer, url, limit)
        const { size } = there
        if (size > maxPeerBytes) {
          // Stays open for the player, so it isn't closed here; closeMediaStream does that.
          const key = randomUUID()
          streams.set(key, { peer, url, mimeType, size, there: Promise.resolve(there) })
          return { key, mimeType }
        }
        try {
          return { bytes: await there.readAll(limit), mimeType }
        } finally {
          there.close()
        }
      })
    },
    async openMediaStream(key, rangeHeader, signal) {
      const medium = streams.get(key)
      if (!medium) return new Response(null, { status: 404 })
      const { size } = medium
      const range = readMediaRange(rangeHeader, size)
      if (range === 'unsatisfiable') {
        return new Response(null, { status: 416, headers: { 'content-range': `bytes */${size}` } })
      }
      // Both ends are included, as in the header: bytes 0-99 are 100 bytes, hence the + 1 below.
      const { start, end } = range ?? { start: 0, end: size - 1 }
      const left = new AbortController()
      // Ends the part that is being read when the request is given up or the page stops reading
      // the body.
      const during = signal ? AbortSignal.any([signal, left.signal]) : left.signal
      let at = start
      const body = new ReadableStream<Uint8Array>(
        {
          async pull(controller) {
            // At most 1 MiB at a time. A film of 2,500,000 bytes comes as 1,048,576, again
            // 1,048,576 and then 402,848; after that at is 2,500,000, past the end of 2,499,999,
            // and the stream closes.
            const bytes = await readPart(medium, at, Math.min(STREAM_PART_BYTES, end + 1 - at), during)
            at += bytes.length
            controller.enqueue(bytes)
            if (at > end) controller.close()
          },
          cancel: () => left.abort(new Error('FILE_PEER_CANCELLED')),
        },
        { highWaterMark: 1 },
      )
      const length = { 'content-length': String(end - start + 1) }
      if (!range) return new Response(body, { headers: length })
      return new Response(body, {
        status: 206,
        headers: { ...length, 'content-range': `bytes ${start}-${end}/${size}` },
      })
    },
    closeMediaStream(key) {
      const medium = streams.get(key)
      // Forgotten at once, so a later request with this key gets a 404 even while the file is
      // still closing.
      streams.delete(key)
      medium?.there.then((there) => there.close()).catch(() => {}) // it is closed already
    },
  } satisfies RemoteMediaAccess
}
