/*
 * Lets other devices open a file of this computer under a ticket and read it part by part. `open`
 * turns an address into a handle, past the path guard if it is a path, and keeps it with a sender
 * for the device that asked. `read` finds that file again by device and ticket, checks the range
 * and has the sender pack the bytes for the road that was wished for. However a file is given up,
 * the callback of `OpenFiles` cleans up after it.
 */
import { constants } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { isNetworkPath } from '@marnu/host-files/places'
import { MAX_PART_BYTES } from '@marnu/maker-shared/deviceLink/linePage'
import type { Parcel, PartPlace } from '@marnu/maker-shared/deviceLink/transfers'
import { pathOfFileAddress } from '@marnu/maker-shared/fileAddress'
import { isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import { requireInteger, requireObject, requireString } from '../../foundation/arguments'
import { errorCode, errorText } from '../../foundation/errorCode'
import { openRegularFile, PATH_REFUSED_TEXT, type PathGuard, PathRefused } from '../../foundation/requests'
import type { MediaStore } from '../../media'
import { OpenFiles } from './openFiles'
import { createParcelSender, type ParcelDeps, type ParcelSender, readRoad } from './parcels'
import { createSourceFile, type SourceFile } from './sourceFile'
import type { PartCaller } from './types'

export interface GivenFilesOptions extends ParcelDeps {
  /** What the windows of this computer may not see goes to no other one. */
  readonly isPathAllowed: PathGuard
  readonly media: { readonly files: Pick<MediaStore['files'], 'pathOf'> }
}

interface Given {
  readonly file: SourceFile
  readonly sender: ParcelSender
  /**
   * Its signal goes along with each part that is packed, so giving up the file reaches those still
   * on their way.
   */
  readonly over: AbortController
}

/** Files of this computer that other devices read. */
export function createGivenFiles(options: GivenFilesOptions) {
  // The abort comes first, so that packing under way hears of the end before the sender and the
  // handle go.
  const given = new OpenFiles<Given>(({ file, sender, over }) => {
    over.abort(new Error('FILE_PEER_CANCELLED'))
    sender.end()
    void file.close().catch(() => {}) // it was only read
  })

  async function openAddress(address: string): Promise<FileHandle> {
    // A blob names a file in the media store and is opened there without the path guard; a path
    // has to pass it.
    const blob = parseBlobUrl(address)
    if (blob) return open(options.media.files.pathOf(blob), constants.O_RDONLY)
    const path = pathOfFileAddress(address)
    if (!path) return throwIpcError('INVALID_PARAMS', 'no address of a file')
    // Refused before anything is opened, with the same text as a path that the guard refuses.
    if (isNetworkPath(path)) return throwIpcError('PERMISSION_DENIED', PATH_REFUSED_TEXT)
    return (await openRegularFile(path, options.isPathAllowed)).file
  }

  return {
    async open(caller: PartCaller, ticket: unknown, value: unknown): Promise<{ readonly size: number }> {
      const address = requireString(value, 'address', { maxLength: 16_384 })
      const { file } = await given.begin(caller, ticket, async () => {
        // Only errors of opening are translated here; those of `createSourceFile` go on as they
        // are.
        const handle = await openAddress(address).catch(throwOpenError)
        return {
          file: await createSourceFile(handle),
          sender: createParcelSender(options, caller.deviceId),
          over: new AbortController(),
        }
      })
      return { size: file.size }
    },
    async read({ deviceId }: PartCaller, place: unknown, road: unknown): Promise<Parcel> {
      const { ticket, offset, length } = requirePlace(place)
      const { file, sender, over } = await given.find(deviceId, ticket)
      const wanted = readRoad(road, length) ?? throwIpcError('INVALID_PARAMS', 'no way for a part')
      // For a file of 10 bytes, offset 0 with length 10 passes and length 11 does not. An empty
      // file has no part at all, as even 0 + 1 is more than 0.
      if (offset + length > file.size) throwIpcError('INVALID_PARAMS', 'the file has no such part')
      return sender.pack(await file.read(offset, length), wanted, over.signal)
    },
    close: ({ deviceId }: PartCaller, ticket: unknown) => given.end(deviceId, ticket),
    dispose: () => given.dispose(),
  }
}

/**
 * Checks the shape and bounds of what another device sent. It does not know the file, so whether
 * the range lies inside it is left to `read`.
 */
export function requirePlace(value: unknown): PartPlace {
  const { ticket, offset, length } = requireObject(value, 'place')
  return {
    ticket: requireString(ticket, 'ticket', { maxLength: 100 }),
    offset: requireInteger(offset, 'offset', { min: 0 }),
    length: requireInteger(length, 'length', { min: 1, max: MAX_PART_BYTES }),
  }
}

/**
 * Errors that already carry a code for the caller pass unchanged. ENOTDIR, where a file stands in
 * the place of a folder in the path, counts as not found like ENOENT; whatever is left becomes
 * INVALID_PARAMS.
 */
export function throwOpenError(error: unknown): never {
  if (isIpcError(error)) throw error
  if (error instanceof PathRefused) throwIpcError('PERMISSION_DENIED', PATH_REFUSED_TEXT)
  if (['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) throwIpcError('NOT_FOUND', 'there is no such file')
  return throwIpcError('INVALID_PARAMS', errorText(error))
}
