import { randomUUID } from 'node:crypto'
import fs, { type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { freeBytesOf } from '@marnu/host-files/freeBytes'
import type { DeliveredAttachment } from '@marnu/maker-shared/deviceLink/transfers'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { requireInteger, requireObject, requireString } from '../../foundation/arguments'
import { errorCode } from '../../foundation/errorCode'
import { removeTree } from '../../foundation/removeTree'
import type { MediaStore } from '../../media'
import { requirePlace } from './givenFiles'
import { FILE_PEER_MAX_BYTES, FREE_DISK_BYTES, MAX_SHOWN_BYTES } from './limits'
import { OpenFiles } from './openFiles'
import { openParcel, type ParcelDeps } from './parcels'
import type { PartCaller } from './types'

export interface InboxOptions extends ParcelDeps {
  /** For what is on its way. Nothing in it outlives the app. */
  readonly folder: string
  readonly media: Pick<MediaStore, 'keepAttached'>
  /** Keeps a file for a message. */
  readonly stageFile: (
    name: string,
    size: number,
    copyTo: (file: string) => Promise<void>,
  ) => Promise<{ readonly path: string }>
  /** Removes such files again. */
  readonly removeStaged: (files: readonly string[]) => Promise<void>
}

interface Coming {
  readonly name: string
  readonly mimeType: string
  readonly size: number
  readonly path: string
  readonly file: FileHandle
  /** The lengths of the parts that are there, by where they begin. */
  readonly parts: Map<number, number>
  readonly over: AbortController
  delivered?: Promise<DeliveredAttachment>
  /** It belongs to a message. */
  isKept?: true
}

/** Files that other devices bring for their messages to sessions of this computer. */
export function createInbox(options: InboxOptions) {
  const { folder, media, stageFile, removeStaged } = options
  const coming = new OpenFiles<Coming>(async ({ file, over, path: partial, delivered, isKept }) => {
    over.abort(new Error('FILE_PEER_CANCELLED'))
    await file.close().catch(() => {}) // it goes all the same
    const placed = await delivered?.catch(() => undefined)
    if (placed && !isKept) await removeStaged([placed.path]).catch(() => {}) // told in the log there
    await fs.rm(partial, { force: true }).catch(() => {}) // it goes with its folder
  })
  // What a killed app has left there.
  const ready = removeTree(folder).then(() => fs.mkdir(folder, { recursive: true, mode: 0o700 }))
  ready.catch(() => {}) // told to who brings something

  /** Pictures, sounds and films that the conversation shows go to the media store, all else to the staged files. */
  async function keep({ name, mimeType, size, path: partial }: Coming): Promise<DeliveredAttachment> {
    if (/^(?:image|audio|video)\//.test(mimeType) && size <= MAX_SHOWN_BYTES) {
      const kept = await media.keepAttached(await fs.readFile(partial), mimeType).catch(() => null) // then it is a file
      if (kept) return { path: kept.path, url: kept.url }
    }
    return stageFile(name, size, (file) => move(partial, file))
  }

  return {
    async create(caller: PartCaller, ticket: unknown, value: unknown): Promise<void> {
      const request = requireObject(value, 'file')
      const name = requireString(request.name, 'name', { allowEmpty: true, maxLength: 4096 })
      const mimeType = requireString(request.mimeType, 'mimeType', { allowEmpty: true, maxLength: 200 })
      const size = requireInteger(request.size, 'size', { min: 0, max: FILE_PEER_MAX_BYTES })
      await coming.begin(caller, ticket, async () => {
        await ready
        assertRoomFor(size, folder)
        const partial = path.join(folder, randomUUID())
        const file = await fs.open(partial, 'wx', 0o600)
        return { name, mimeType, size, path: partial, file, parts: new Map(), over: new AbortController() }
      })
    },
    async write({ deviceId }: PartCaller, place: unknown, parcel: unknown): Promise<void> {
      const { ticket, offset, length } = requirePlace(place)
      const { file, size, parts, over, delivered } = await coming.find(deviceId, ticket)
      if (offset + length > size || delivered) throwIpcError('INVALID_PARAMS', 'the file has no such part')
      const bytes = await openParcel(options, deviceId, parcel, length, over.signal)
      await file.write(bytes, 0, length, offset)
      parts.set(offset, length)
    },
    async deliver({ deviceId }: PartCaller, ticket: unknown): Promise<DeliveredAttachment> {
      const entry = await coming.find(deviceId, ticket)
      if (!isWhole(entry)) return throwIpcError('PRECONDITION_FAILED', 'parts of the file are missing')
      // Who asks again because the answer was lost gets the same.
      entry.delivered ??= keep(entry).catch((error) => {
        entry.delivered = undefined // the next try may find room
        throw error
      })
      return entry.delivered
    },
    async keep({ deviceId }: PartCaller, tickets: unknown): Promise<void> {
      if (!Array.isArray(tickets)) return throwIpcError('INVALID_PARAMS', 'tickets must be a list')
      const entries = await Promise.all(tickets.map((ticket) => coming.find(deviceId, ticket)))
      for (const entry of entries) entry.isKept = true
    },
    close: ({ deviceId }: PartCaller, ticket: unknown) => coming.end(deviceId, ticket),
    async dispose(): Promise<void> {
      coming.dispose()
      await removeTree(folder).catch(() => {}) // the next start tries again
    },
  }
}

export function assertRoomFor(size: number, folder: string): void {
  const free = freeBytesOf(folder)
  if (free !== null && free < size + FREE_DISK_BYTES) throwIpcError('PRECONDITION_FAILED', 'the disk is full')
}

function isWhole({ parts, size }: Coming): boolean {
  let end = 0
  for (const [offset, length] of [...parts].sort(([a], [b]) => a - b)) {
    if (offset !== end) return false
    end += length
  }
  return end === size
}

async function move(from: string, to: string): Promise<void> {
  await fs.rename(from, to).catch((error) => {
    if (errorCode(error) !== 'EXDEV') throw error
    return fs.copyFile(from, to, fs.constants.COPYFILE_EXCL)
  })
}
