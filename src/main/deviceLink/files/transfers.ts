/*
 * Moves files in parts between this computer and a device, in both directions, and repeats a
 * failed part instead of the whole file. A ticket made here names the file in each request about
 * it. Fetching goes through open, a read for each part, and close. Bringing goes through create, a
 * write for each part and deliver, file after file, then one keep for all of them, and close.
 * Several parts are on their way at once, and each try asks the roads anew which way to take, so
 * that a road that failed can be replaced.
 */
import { randomUUID } from 'node:crypto'
import fs, { type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { deviceFileChannels, type RequestChannel } from '@marnu/maker-shared/channels'
import { MAX_PART_BYTES } from '@marnu/maker-shared/deviceLink/linePage'
import type { DeliveredAttachment, OutgoingAttachment, PartRoad } from '@marnu/maker-shared/deviceLink/transfers'
import { type IpcErrorCode, isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf, textOf } from '@marnu/maker-shared/records'
import { steadyNow } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import type { TransferWatch } from '../../foundation/pageTransfers'
import { openRegularFile, type PathGuard } from '../../foundation/requests'
import { withTimeLimit } from '../../foundation/timeLimit'
import { untilAborted } from '../../foundation/untilAborted'
import { throwOpenError } from './givenFiles'
import { assertRoomFor } from './inbox'
import {
  FILE_PEER_MAX_BYTES,
  PARTS_AHEAD,
  RETRY_DELAY_MS,
  SMALL_FILE_BYTES,
  SMALL_PART_BYTES,
  STALL_LIMIT_MS,
} from './limits'
import { createParcelSender, openParcel, type ParcelDeps } from './parcels'
import type { createRoads } from './roads'
import { createSourceFile } from './sourceFile'

const { deviceParts } = deviceFileChannels

/**
 * The ParcelDeps are part of it because the options go on whole to openParcel and
 * createParcelSender.
 */
export interface TransfersOptions extends ParcelDeps {
  readonly invoke: (deviceId: string, channel: string, args: readonly unknown[]) => Promise<unknown>
  readonly roads: ReturnType<typeof createRoads>
  readonly isPathAllowed: PathGuard
  readonly retryDelayMs?: number
}

interface Part {
  readonly offset: number
  readonly length: number
}

/** What another try would not mend. */
const FINAL_CODES: ReadonlySet<IpcErrorCode> = new Set<IpcErrorCode>([
  ...(['INVALID_PARAMS', 'NOT_FOUND', 'PERMISSION_DENIED', 'PRECONDITION_FAILED'] as const),
  ...(['SOURCE_CHANGED', 'DEVICE_BUSY'] as const),
  ...(['DEVICE_LINK_ACCESS_REVOKED', 'DEVICE_LINK_REMOTE_DISABLED', 'DEVICE_LINK_CONTROL_DISABLED'] as const),
  ...(['DEVICE_LINK_CHANNEL_NOT_ALLOWED', 'DEVICE_LINK_VERSION_MISMATCH'] as const),
])
/**
 * Has to be asked before isUnreachable: DEVICE_LINK_ACCESS_REVOKED fits both, and would otherwise
 * be tried again. An error that is neither, such as a plain Error, is tried again too, but
 * counted.
 */
const isFinal = (error: unknown): boolean => isIpcError(error) && FINAL_CODES.has(error.code)
/** The line between the hosts, which says nothing about the roads of parts. */
const isUnreachable = (error: unknown): boolean => isIpcError(error) && error.code.startsWith('DEVICE_LINK_')
/** The device is there, and yet a part doesn't come. */
const MAX_FRUITLESS = 6

export type FileThere = Awaited<ReturnType<ReturnType<typeof createTransfers>['openThere']>>

/** Brings files to other computers and fetches them from there. A cut costs no more than the part that was on its way. */
export function createTransfers(options: TransfersOptions) {
  const { invoke, roads, isPathAllowed, retryDelayMs = RETRY_DELAY_MS } = options

  // The channel's type checks the arguments, while the answer stays unknown: it comes from another
  // computer, so callers look at it before they use it.
  const ask = <F extends (...args: never[]) => unknown>(
    peer: string,
    { name }: RequestChannel<F>,
    ...args: Parameters<F>
  ): Promise<unknown> => invoke(peer, name, args)

  /** Tries a step again while the device can't be reached, or by another road. */
  function createPatience(signal: AbortSignal) {
    // Both values belong to all steps that go through the same returned function. When parts run
    // side by side in deliverOne, a success of one gives the others new time and sets their count
    // back to zero.
    let heardAt = steadyNow()
    let fruitless = 0
    return async <T>(step: () => Promise<T>): Promise<T> => {
      for (;;) {
        signal.throwIfAborted()
        try {
          const result = await withTimeLimit(STALL_LIMIT_MS, signal, (limited) => untilAborted(step(), limited))
          heardAt = steadyNow()
          fruitless = 0
          return result
        } catch (error) {
          // After an abort the step fails as well; the reason of the abort is what the caller
          // should get, and no further try may begin.
          signal.throwIfAborted()
          if (isFinal(error)) throw error
          // Measured from the last success, or from the beginning if there was none. Failed tries
          // don't renew it, so a device that stays away ends the transfer however often it is
          // asked.
          if (steadyNow() - heardAt >= STALL_LIMIT_MS) throwIpcError('DEVICE_LINK_TIMEOUT', errorText(error))
          // Failures to reach the device aren't counted, as the time limit above covers them. Of
          // the others, the sixth in a row is thrown, after five repeats.
          if (!isUnreachable(error) && ++fruitless >= MAX_FRUITLESS) throw error
          await sleep(retryDelayMs, undefined, { signal })
        }
      }
    }
  }

  /** Handles all parts, some of them at the same time, and tells how far it is. */
  async function eachPart(size: number, watch: TransferWatch, work: (part: Part) => Promise<void>): Promise<void> {
    // Up to the same size roads.choose answers 'request', so these parts travel within the request
    // itself.
    const most = size <= SMALL_FILE_BYTES ? SMALL_PART_BYTES : MAX_PART_BYTES
    let [next, done] = [0, 0]
    watch.onProgress(0, size)
    const worker = async () => {
      while (next < size) {
        // With 10 bytes and at most 4 to a part, the parts are 0 to 3, 4 to 7, and 8 to 9. No
        // await stands between the check of next and its increase, so two workers can't take the
        // same part. An empty file has no parts and reports only the progress 0 of 0.
        const part = { offset: next, length: Math.min(most, size - next) }
        next += part.length
        await work(part).catch((error) => {
          next = size // the others needn't begin with more
          throw error
        })
        // Parts may finish in another order than they began, so this adds up finished bytes and
        // says nothing about which offsets are there.
        done += part.length
        watch.onProgress(done, size)
      }
    }
    await Promise.all(Array.from({ length: PARTS_AHEAD }, worker))
  }

  async function onRoad<T>(peer: string, size: number, work: (road: PartRoad) => Promise<T>): Promise<T> {
    // Chosen within the step that is repeated: after noteFailure the next try may get another road
    // for the same part.
    const road = await roads.choose(peer, size)
    try {
      const result = await work(road)
      roads.noteSuccess(peer, road)
      return result
    } catch (error) {
      // A refusal or an unreachable device would have met the part on any road, so neither may
      // cost a line its place or mark the store as lost.
      if (!isFinal(error) && !isUnreachable(error)) roads.noteFailure(peer, road)
      throw error
    }
  }

  /** The work ends with the first failure, and whatever it still does then is of no use. */
  async function withOwnEnd<T>(watch: TransferWatch, work: (watch: TransferWatch) => Promise<T>): Promise<T> {
    const over = new AbortController()
    try {
      return await work({ ...watch, signal: AbortSignal.any([watch.signal, over.signal]) })
    } finally {
      // Promise.all rejects at the first failed part while others still run; this abort reaches
      // them. After a success it finds nothing left to stop.
      over.abort(new Error('FILE_PEER_CANCELLED'))
    }
  }

  function closeThere(peer: string, ticket: string): void {
    // Else it ends there by itself, some time later.
    ask(peer, deviceParts.close, ticket).catch(() => {})
  }

  /** For whoever wants all of a file there, or some of it. */
  async function openThere(peer: string, address: string, signal: AbortSignal) {
    const patiently = createPatience(signal)
    // Made before the first try, so that repeated tries name the same ticket, and so that it can
    // be closed even when the answer to open was lost.
    const ticket = randomUUID()
    const { size } = await patiently(() => ask(peer, deviceParts.open, ticket, address)).then(recordOf, (error) => {
      closeThere(peer, ticket)
      throw error
    })
    // The size decides how many parts are asked for and how large the buffer of readAll is, so a
    // negative, broken or inexact number must not get further.
    if (typeof size !== 'number' || !Number.isSafeInteger(size) || size < 0) {
      return throwIpcError('DEVICE_LINK_MEDIA_TRANSFER_FAILED', 'the other computer gives no file')
    }
    // Each part has a patience of its own, bound to the signal of whoever reads, which may be
    // another than the one open was called with.
    const read = ({ offset, length }: Part, during: AbortSignal): Promise<Uint8Array> =>
      createPatience(during)(() =>
        onRoad(peer, size, async (road) => {
          const parcel = await ask(peer, deviceParts.read, { ticket, offset, length }, road)
          return openParcel(options, peer, parcel, length, during)
        }),
      )
    return {
      size,
      read,
      async readAll(during: AbortSignal): Promise<Buffer> {
        const whole = Buffer.alloc(size)
        const watch = { signal: during, onProgress: () => {} }
        // Each part is put at its own offset, so the order in which parts arrive doesn't matter.
        await eachPart(size, watch, async (part) => void whole.set(await read(part, during), part.offset))
        return whole
      },
      close: () => closeThere(peer, ticket),
    }
  }

  async function deliverOne(
    peer: string,
    ticket: string,
    { path: place, name, mimeType = '' }: OutgoingAttachment,
    watch: TransferWatch,
  ): Promise<DeliveredAttachment> {
    const { file: handle } = await openRegularFile(place, isPathAllowed).catch(throwOpenError)
    const sender = createParcelSender(options, peer)
    const file = await createSourceFile(handle)
    const { size } = file
    try {
      return await withOwnEnd(watch, async (own) => {
        const patiently = createPatience(own.signal)
        await patiently(() => ask(peer, deviceParts.create, ticket, { name, mimeType, size }))
        await eachPart(size, own, async (part) => {
          // Read once, outside the repeated step: a new try packs the same bytes again, because a
          // parcel is made for one road and the next try may take another.
          const bytes = await file.read(part.offset, part.length)
          await patiently(() =>
            onRoad(peer, size, async (road) => {
              const parcel = await sender.pack(bytes, road, own.signal)
              await ask(peer, deviceParts.write, { ticket, ...part }, parcel)
            }),
          )
        })
        const delivered = recordOf(await patiently(() => ask(peer, deviceParts.deliver, ticket)))
        const [there, url] = [textOf(delivered.path), textOf(delivered.url)]
        if (!there) return throwIpcError('DEVICE_LINK_MEDIA_TRANSFER_FAILED', 'nobody knows where the file is')
        return { path: there, ...(url && { url }) }
      })
    } finally {
      sender.end()
      await file.close()
    }
  }

  return {
    openThere,

    /** Writes a file of the device to a new place here. Nothing stays of one that doesn't come as a whole. */
    async receive(peer: string, address: string, target: string, watch: TransferWatch, mode = 0o600): Promise<void> {
      return withOwnEnd(watch, async (own) => {
        const there = await openThere(peer, address, own.signal)
        let file: FileHandle | undefined
        try {
          if (there.size > FILE_PEER_MAX_BYTES) throwIpcError('INVALID_PARAMS', 'the file is too large')
          assertRoomFor(there.size, path.dirname(target))
          // With 'wx' this fails if something is already at the target. Then file is still
          // undefined, and the cleanup below leaves what was there alone.
          const handle = await fs.open(target, 'wx', mode)
          file = handle
          await eachPart(there.size, own, async (part) => {
            const bytes = await there.read(part, own.signal)
            await handle.write(bytes, 0, part.length, part.offset)
          })
          // An abort that comes after the last part still counts: the file is removed rather than
          // left for a caller who has given up.
          own.signal.throwIfAborted()
          await handle.close()
        } catch (error) {
          await file?.close().catch(() => {}) // it goes now
          if (file) await fs.rm(target, { force: true })
          throw error
        } finally {
          there.close()
        }
      })
    },

    /** Brings files of this computer to the device: all of them, or none. */
    async deliver(
      peer: string,
      attachments: readonly OutgoingAttachment[],
      watch: TransferWatch,
    ): Promise<readonly DeliveredAttachment[]> {
      const delivered: DeliveredAttachment[] = []
      const tickets = attachments.map(() => randomUUID())
      try {
        for (const [index, ticket] of tickets.entries()) {
          const attachment = attachments[index]
          if (attachment) delivered.push(await deliverOne(peer, ticket, attachment, watch))
        }
        // Asked only once the last file has arrived, and awaited before the closes below. If the
        // second of three files fails, no keep is sent for the first either.
        await createPatience(watch.signal)(() => ask(peer, deviceParts.keep, tickets))
        return delivered
      } finally {
        // Goes to all tickets, after success and failure alike, even to those whose turn never
        // came.
        for (const ticket of tickets) closeThere(peer, ticket)
      }
    },
  }
}
