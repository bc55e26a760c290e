/*
 * Lets the folder picker list and make folders on an SSH host through the host bridge.
 */
import { hostBridge } from '../../host'
import type { BrowsedFiles } from './browseFolder'

/** The folders of an SSH host. */
export const hostFiles = (hostId: string): BrowsedFiles => ({
  async listDir({ path }) {
    const found = await hostBridge.remoteSsh.listRemoteDir(hostId, path)
    // Files are dropped here, since `browseFolder` takes what it gets for folders.
    return { ...found, entries: found.entries.filter(({ kind }) => kind === 'dir') }
  },
  mkdirP: ({ path }) => hostBridge.remoteSsh.mkdirPRemote(hostId, path),
})
