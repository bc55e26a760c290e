/*
 * Sets up the sending, fetching and receiving of files between this computer and linked devices,
 * and serves it over two groups of channels. deviceFiles takes orders to send, fetch or save whole
 * files and runs them through the transfers, with progress pushed to the owner. deviceParts
 * answers linked devices, which read parts of given files or bring parts into the inbox under
 * tickets that they name. Both groups share one set of direct lines and one object store. Old
 * copies are swept before the channels are served, and disposing stops the serving first and
 * empties the inbox last.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { deviceFileChannels } from '@marnu/maker-shared/channels'
import type { OutgoingAttachment, RemoteFile } from '@marnu/maker-shared/deviceLink/transfers'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { textOf } from '@marnu/maker-shared/records'
import type { Shell } from '../../../shell/types'
import { requireObject, requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import type { OwnerWork } from '../../foundation/ownerWork'
import { createPageTransfers } from '../../foundation/pageTransfers'
import { type Router, requireLinkedDevice } from '../../foundation/router'
import { safeFileName } from '../../foundation/safeFileName'
import { createDirectLines, type DirectLinesOptions } from './directLines'
import { createGivenFiles, type GivenFilesOptions } from './givenFiles'
import { createInbox, type InboxOptions } from './inbox'
import { COPY_AGE_MS, LINE_WAIT_MS } from './limits'
import { createObjectStore, type ObjectStoreOptions } from './objectStore'
import { createRemoteMediaAccess } from './remoteMedia'
import { createRoads } from './roads'
import { createTransfers } from './transfers'

/**
 * A list of 200 passes and one of 201 is refused, before any entry in it is looked at.
 */
const MAX_ATTACHMENTS = 200
/** As any program would save it: the system takes away what the user doesn't want. */
const SAVED_MODE = 0o666

/**
 * The whole object is spread into the options of the transfers, the given files and the inbox, so
 * several fields take their types from there and must keep the names used there.
 */
export interface DeviceFilesOptions {
  readonly shell: DirectLinesOptions['shell'] &
    Pick<Shell, 'dialogs'> & { readonly paths: Pick<Shell['paths'], 'downloads'> }
  readonly router: Pick<Router, 'serve'>
  readonly owner: Pick<OwnerWork, 'push'>
  /** The script of the page for direct lines. */
  readonly linePage: string
  readonly iceServers: DirectLinesOptions['iceServers']
  readonly invoke: (deviceId: string, channel: string, args: readonly unknown[]) => Promise<unknown>
  readonly askStore: ObjectStoreOptions['ask']
  readonly fetch: typeof globalThis.fetch
  readonly isPathAllowed: GivenFilesOptions['isPathAllowed']
  readonly media: GivenFilesOptions['media'] & InboxOptions['media']
  readonly stageFile: InboxOptions['stageFile']
  readonly removeStaged: InboxOptions['removeStaged']
  /** A folder of the owner, for what is on its way and for copies that were opened here. */
  readonly folder: string
  readonly retryDelayMs?: number
  readonly lineWaitMs?: number
}

/** Files on their way between this computer and the account's others. */
export async function createDeviceFiles(options: DeviceFilesOptions) {
  const { shell, router, owner, folder, invoke } = options
  const log = createLogger('device-files')
  const lines = createDirectLines({ shell, script: options.linePage, iceServers: options.iceServers, log })
  const store = createObjectStore({ ask: options.askStore, fetch: options.fetch, log })
  const { connect } = deviceFileChannels.deviceParts
  // Sends our end of a new line to the peer's connect channel, which is served below with the same
  // order of arguments. An answer that isn't text counts as a failure.
  const offer = async (peer: string, line: string, sdp: string) =>
    textOf(await invoke(peer, connect.name, [line, sdp])) ?? throwIpcError('INVALID_PARAMS', 'no answer to a line')
  const roads = createRoads({ lines, offer, lineWaitMs: options.lineWaitMs ?? LINE_WAIT_MS, log })
  const transfers = createTransfers({ ...options, lines, store, roads })
  const given = createGivenFiles({ ...options, lines, store })
  // The inbox removes its folder with all that is in it, both at the start and when disposed. It
  // therefore has one of its own beside the copies, which must outlast the app.
  const inbox = createInbox({ ...options, lines, store, folder: path.join(folder, 'inbox') })
  const copies = path.join(folder, 'copies')
  const ordered = createPageTransfers((progress) => owner.push(deviceFileChannels.deviceFiles.onProgress, progress))
  // Waited for before anything is served, so that the sweep can't meet a fetch that is just
  // writing its copy.
  await removeOldCopies(copies)

  const stop = router.serve(deviceFileChannels, {
    deviceFiles: {
      attach: (caller, transferId, device, files) =>
        ordered.run(caller, transferId, 'upload', (watch) => {
          // Checked before the map below, which needs a real list.
          if (!Array.isArray(files) || files.length > MAX_ATTACHMENTS) {
            return throwIpcError('INVALID_PARAMS', 'files must be a list, and not too long')
          }
          return transfers.deliver(requireDevice(device), files.map(requireAttachment), watch)
        }),
      fetch: (caller, transferId, value) =>
        ordered.run(caller, transferId, 'download', async (watch) => {
          const { deviceId, address, name } = requireRemoteFile(value)
          // Each fetch has a folder of its own, so the copy can keep its plain name: two files
          // called a.png don't meet.
          const place = path.join(copies, randomUUID())
          await fs.mkdir(place, { recursive: true, mode: 0o700 })
          try {
            const target = path.join(place, name)
            await transfers.receive(deviceId, address, target, watch)
            return { path: target }
          } catch (error) {
            // Takes the folder too, with whatever part of the file has arrived. The caller still
            // gets the first error.
            await fs.rm(place, { recursive: true, force: true })
            throw error
          }
        }),
      save: (caller, transferId, value) =>
        ordered.run(caller, transferId, 'download', async (watch, parent) => {
          const { deviceId, address, name } = requireRemoteFile(value)
          const target = await shell.dialogs.saveFile({ defaultPath: path.join(shell.paths.downloads, name), parent })
          // The dialog was closed without a choice: nothing is transferred, and that is no error.
          if (!target) return { path: null }
          // Lies beside the target, as in report.pdf.1b2c3d4e.part, so that the rename stays
          // within one folder and a file that is already there remains whole while the bytes
          // arrive.
          const partial = `${target}.${randomUUID().slice(0, 8)}.part`
          await transfers.receive(deviceId, address, partial, watch, SAVED_MODE)
          // What stood there goes only now.
          await fs.rename(partial, target).catch(async (error) => {
            await fs.rm(partial, { force: true })
            throw error
          })
          return { path: target }
        }),
      cancel: ordered.cancel,
    },
    deviceParts: {
      connect(caller, line, sdp) {
        // The id comes from the caller and not from the arguments, here and in the handlers below,
        // so a device can't name another one. The inbox looks up tickets under this id.
        const { deviceId, shutOut } = requireLinkedDevice(caller)
        const id = requireString(line, 'line', { maxLength: 36 })
        // Lets through just the length and characters of a lower-case UUID, before the id reaches
        // the lines.
        if (!/^[\da-f-]{36}$/.test(id)) throwIpcError('INVALID_PARAMS', 'INVALID_FILE_PEER_REQUEST')
        return lines.accept(deviceId, id, requireString(sdp, 'sdp', { maxLength: 131_072 }), shutOut)
      },
      open: (caller, ticket, address) => given.open(requireLinkedDevice(caller), ticket, address),
      read: (caller, place, road) => given.read(requireLinkedDevice(caller), place, road),
      create: (caller, ticket, file) => inbox.create(requireLinkedDevice(caller), ticket, file),
      write: (caller, place, parcel) => inbox.write(requireLinkedDevice(caller), place, parcel),
      deliver: (caller, ticket) => inbox.deliver(requireLinkedDevice(caller), ticket),
      keep: (caller, tickets) => inbox.keep(requireLinkedDevice(caller), tickets),
      // One ticket can stand for a file that is read or one that is brought, and the request
      // doesn't say which, so both are told. The inbox does nothing for a ticket that it doesn't
      // hold.
      close(caller, ticket) {
        const asking = requireLinkedDevice(caller)
        given.close(asking, ticket)
        inbox.close(asking, ticket)
      },
    },
  })

  return {
    media: createRemoteMediaAccess(transfers),
    async dispose(): Promise<void> {
      // Comes first, so that no request reaches a part that is already disposed. The inbox is
      // waited for at the end, because it still has its folder to remove.
      stop()
      ordered.dispose()
      given.dispose()
      lines.dispose()
      await inbox.dispose()
    },
  }
}

/**
 * A path or name that is too long is refused, but a type is cut to 200 characters, the most that
 * the create of an inbox accepts. A type that isn't text becomes an empty one.
 */
function requireAttachment(value: unknown): OutgoingAttachment {
  const { path: place, name, mimeType } = requireObject(value, 'file')
  return {
    path: requireString(place, 'path', { maxLength: 4096 }),
    name: requireString(name, 'name', { allowEmpty: true, maxLength: 4096 }),
    mimeType: textOf(mimeType)?.slice(0, 200) ?? '',
  }
}

const requireDevice = (value: unknown): string => requireString(value, 'deviceId', { maxLength: 200 })

/** The name comes from afar. */
function requireRemoteFile(value: unknown): RemoteFile {
  // If safeFileName leaves nothing, the name is 'file'. Fetch and save join it to a folder, and an
  // empty name would give the path of the folder itself.
  const { deviceId, address, name } = requireObject(value, 'file')
  return {
    deviceId: requireDevice(deviceId),
    address: requireString(address, 'address', { maxLength: 16_384 }),
    name: safeFileName(requireString(name, 'name', { allowEmpty: true, maxLength: 4096 })) || 'file',
  }
}

async function removeOldCopies(folder: string): Promise<void> {
  // A folder that can't be read, as before the first fetch, counts as empty.
  for (const name of await fs.readdir(folder).catch(() => [])) {
    const copy = path.join(folder, name)
    // Without a time the copy counts as changed just now: its age is about 0, and it stays.
    const { mtimeMs } = await fs.stat(copy).catch(() => ({ mtimeMs: Date.now() })) // gone
    // COPY_AGE_MS is seven days, 604,800,000 ms. A copy that can't be removed doesn't hold up the
    // start and comes up again at the next one.
    if (Date.now() - mtimeMs > COPY_AGE_MS) await fs.rm(copy, { recursive: true, force: true }).catch(() => {}) // as above
  }
}
