/*
 * Gives React components the tree store of a place and wires it to the session's file bridge.
 * useFileTree picks or makes the store by its key, attaches to it while the component is mounted
 * and returns its live snapshot. Open folders are remembered in a local preference by working
 * directory alone, so stores of one directory with different options start from the same folders.
 */
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { useEffect, useMemo } from 'react'
import { bridgeOf, type SessionBridge } from '../../../host'
import { extractIpcError } from '../../../ipcError'
import { createPageLogger } from '../../../log'
import { LocalPreference } from '../../../stores/LocalPreference'
import { useStore } from '../../../ui/useStore'
import { FileTreeStore, type TreeBackend, type TreePlace } from './FileTreeStore'
import { followFolder } from './folderChanges'

const MOST_WORKDIRS = 50
const MOST_FOLDERS = 300

const log = createPageLogger('renderer/file-browser')

/** The workdirs that were looked at last, the latest first. */
const expandedFolders = new LocalPreference<readonly (readonly [string, readonly string[]])[]>(
  'marnu.files.expanded',
  (stored) => (Array.isArray(stored) ? stored.filter(isExpandedEntry) : []),
  { followOtherWindows: false },
)

/**
 * Checks only the outer shape, a string followed by an array; what that array holds is not looked
 * at.
 */
function isExpandedEntry(entry: unknown): entry is readonly [string, readonly string[]] {
  return Array.isArray(entry) && typeof entry[0] === 'string' && Array.isArray(entry[1])
}

const backendOf = ({ fileBrowser }: SessionBridge): TreeBackend => ({
  listDir: fileBrowser.listDir,
  follow: ({ workdir }, onChanged) => followFolder(fileBrowser, workdir, onChanged),
  expandedFolders: {
    read: (workdir) => expandedFolders.getSnapshot().find(([known]) => known === workdir)?.[1] ?? [],
    keep(workdir, folders) {
      const others = expandedFolders.getSnapshot().filter(([known]) => known !== workdir)
      // The directory moves to the front, so when a 51st is added, the one changed longest ago
      // falls off the end.
      expandedFolders.set([[workdir, folders.slice(0, MOST_FOLDERS)] as const, ...others].slice(0, MOST_WORKDIRS))
    },
  },
  isDeviceTooOld: (failure) => extractIpcError(failure)?.code === 'DEVICE_LINK_CHANNEL_NOT_ALLOWED',
  warn: log.warn,
})

const stores = new BoundedMap<string, FileTreeStore>(MOST_WORKDIRS)

/** The one store of a working directory as these options show it. */
function treeStoreOf(sessionId: string, place: TreePlace): FileTreeStore {
  const { workdir, remoteHostId, deviceId, hideIgnored, hideMetaFiles, docMode } = place
  // The session is not part of the key: sessions on the same place share one store, which keeps
  // the bridge of the session that asked first.
  const key = JSON.stringify([workdir, remoteHostId, deviceId, hideIgnored, hideMetaFiles, docMode])
  const store = stores.get(key) ?? new FileTreeStore(place, backendOf(bridgeOf(sessionId)))
  stores.set(key, store)
  return store
}

export function useFileTree(sessionId: string, place: TreePlace) {
  const { workdir, remoteHostId, deviceId, hideIgnored, hideMetaFiles, docMode } = place
  // The place is rebuilt from its fields so that the memo depends on their values; a caller may
  // pass a new but equal object on each render.
  const store = useMemo(
    () => treeStoreOf(sessionId, { workdir, remoteHostId, deviceId, hideIgnored, hideMetaFiles, docMode }),
    [sessionId, workdir, remoteHostId, deviceId, hideIgnored, hideMetaFiles, docMode],
  )
  // attach returns its own detach, which the effect uses as cleanup when the store changes or the
  // component goes.
  useEffect(() => store.attach(), [store])
  return { store, tree: useStore(store) }
}
