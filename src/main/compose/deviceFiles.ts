/*
 * Connects file transfer between the account's computers with the local media and workspace files.
 * The part loads on demand for one owner and builds on the device link, from which it takes the
 * calls and the servers for direct lines. Remote media reaches it through an access object that
 * exists just while the session is linked. When an owner is opened, a ready step loads it early if
 * an earlier run has left an inbox.
 */
import path from 'node:path'
import { isReachable } from '@marnu/host-files/isReachable'
import { deviceFileChannels } from '@marnu/maker-shared/channels'
import type { Core } from './core'
import type { Data } from './data'
import type { LinkedDevices } from './deviceLink'
import { createOnDemand, whenThere } from './onDemand'
import type { RemoteMediaDoor } from './remoteMedia'

/** Files that go to the account's other computers, and come from there. */
export function connectDeviceFiles(
  core: Core,
  { captureOwner, media, workspaceFiles }: Data,
  { link, ask, linePage, isLinked }: LinkedDevices,
  remoteMedia: RemoteMediaDoor,
): void {
  const { shell, router, accounts, network, readySteps, isPathAllowed } = core
  // A function, since the folder depends on the active owner; the ready step below asks again for
  // the owner of that moment.
  const folderOf = () => accounts.ownerScopedUserDataPath('device-files')
  const deviceFiles = createOnDemand(core)(
    'device files',
    deviceFileChannels,
    async () => {
      // Waiting for link() also loads the device link, so a first transfer brings up both parts.
      const [{ createDeviceFiles }, { invoke, iceServers }] = await Promise.all([import('../deviceLink/files'), link()])
      return createDeviceFiles({
        ...{ shell, router, invoke, iceServers, isPathAllowed, media, linePage, folder: folderOf() },
        owner: captureOwner(),
        askStore: ask,
        fetch: network.fetch,
        stageFile: workspaceFiles.stageFile,
        removeStaged: workspaceFiles.removeAttachments,
      })
    },
    { ofOwner: true },
  )
  // Decided anew at each question: without a cloud session the answer is null, and no transfer
  // part is loaded for it.
  remoteMedia.access.set(() =>
    isLinked()
      ? {
          readRemoteDeviceFile: async (...wish) => (await deviceFiles()).media.readRemoteDeviceFile(...wish),
          openMediaStream: async (...wish) => (await deviceFiles()).media.openMediaStream(...wish),
          // Returns nothing to wait for; the stream is closed once the part is there.
          closeMediaStream(key) {
            const close = ({ media: remote }: Awaited<ReturnType<typeof deviceFiles>>) => remote.closeMediaStream(key)
            deviceFiles().then(close, () => {}) // its owner is leaving, and all of them end
          },
        }
      : null,
  )
  // What a killed app has left half-way goes as soon as this loads.
  accounts.onOwnerOpened(() =>
    readySteps.add('unfinished transfers', async () => {
      // Without an inbox folder nothing is loaded. Where there is one, loading is all that is
      // wanted, so the last callback is empty.
      await whenThere(
        () => isReachable(path.join(folderOf(), 'inbox')),
        deviceFiles,
        () => {},
      )
    }),
  )
}
