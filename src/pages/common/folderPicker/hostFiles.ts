import { hostBridge } from '../../host'
import type { BrowsedFiles } from './browseFolder'

/** The folders of an SSH host. */
export const hostFiles = (hostId: string): BrowsedFiles => ({
  async listDir({ path }) {
    const { folder, above, names } = await hostBridge.sessionHosts.listFolders(hostId, path)
    const base = folder.endsWith('/') ? folder : `${folder}/`
    return { resolvedPath: folder, parent: above, entries: names.map((name) => ({ name, path: base + name })) }
  },
  mkdirP: async ({ path }) => ({ resolvedPath: (await hostBridge.sessionHosts.makeFolder(hostId, path)).folder }),
})
