import type { Parcel, PartRoad } from '@marnu/maker-shared/deviceLink/transfers'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf, textOf } from '@marnu/maker-shared/records'
import { withTimeLimit } from '../../foundation/timeLimit'
import type { DirectLines } from './directLines'
import { PART_LIMIT_MS, PARTS_AHEAD, SMALL_PART_BYTES } from './limits'
import type { ObjectStore } from './objectStore'

export interface ParcelDeps {
  readonly lines: Pick<DirectLines, 'send' | 'take'>
  readonly store: Pick<ObjectStore, 'uploadSealed' | 'readSealed' | 'removeRemote'>
}

export interface ParcelSender {
  pack(bytes: Uint8Array, road: PartRoad, signal: AbortSignal): Promise<Parcel>
  /** Nothing that it has packed is needed any more. */
  end(): void
}

/** Hands the parts of one file over to a device. */
export function createParcelSender({ lines, store }: ParcelDeps, peer: string): ParcelSender {
  const uploaded: string[] = []
  let isOver = false
  return {
    async pack(bytes, road, signal) {
      if (road.by === 'request') return { by: 'request', bytes }
      if (road.by === 'line') return { by: 'line', line: road.line, part: lines.send(peer, road.line, bytes) }
      const { key, secret } = await withTimeLimit(PART_LIMIT_MS, signal, (limited) =>
        store.uploadSealed(bytes, limited),
      )
      uploaded.push(key)
      // Whoever asks for a part has those that lie so far back.
      const old = isOver ? uploaded.splice(0) : uploaded.splice(0, Math.max(0, uploaded.length - 2 * PARTS_AHEAD))
      for (const one of old) void store.removeRemote(one)
      return { by: 'store', key, secret }
    },
    end() {
      isOver = true
      for (const key of uploaded.splice(0)) void store.removeRemote(key)
    },
  }
}

/** The bytes of a part from a device: exactly as many as were agreed on. */
export async function openParcel(
  { lines, store }: ParcelDeps,
  peer: string,
  value: unknown,
  length: number,
  signal: AbortSignal,
): Promise<Uint8Array> {
  const { by, bytes, line, part, key, secret } = recordOf(value)
  const [lineId, partId, objectKey, objectSecret] = [line, part, key, secret].map(textOf)
  const found = await withTimeLimit(PART_LIMIT_MS, signal, async (limited): Promise<unknown> => {
    if (by === 'request') return bytes
    if (by === 'line' && lineId && partId) return lines.take(peer, lineId, partId, limited)
    if (by !== 'store' || !objectKey || !objectSecret) return undefined
    return store.readSealed({ key: objectKey, secret: objectSecret }, length, limited)
  })
  if (found instanceof Uint8Array && found.length === length) return found
  return throwIpcError('INVALID_PARAMS', 'the part is not what was agreed on')
}

/** A road as the other side wishes it. Undefined for what is none. */
export function readRoad(value: unknown, length: number): PartRoad | undefined {
  const { by, line } = recordOf(value)
  if (by === 'store') return { by }
  if (by === 'request' && length <= SMALL_PART_BYTES) return { by }
  return by === 'line' && textOf(line) ? { by, line: String(line) } : undefined
}
