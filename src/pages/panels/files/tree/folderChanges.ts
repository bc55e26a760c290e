/*
 * Shares one host watch per working directory among all listeners in this window. The first
 * listener for a directory starts the watch and the last to leave ends it. Reports come through a
 * single onChanged subscription per bridge and are handed to the listeners of their directory. If
 * the host can't watch, returning to the window counts as a change of everything.
 */
import type { FolderChanges } from '@marnu/maker-shared/channels'
import type { SessionBridge } from '../../../host'
import { createPageLogger } from '../../../log'

type Files = SessionBridge['fileBrowser']
type Listener = (folders: FolderChanges['folders']) => void
/** By working directory. */
type Listeners = Map<string, Set<Listener>>

const log = createPageLogger('renderer/file-browser')
const followed = new Map<Files, Listeners>()

/** Tells what changes below a working directory. The host follows it once for all who want to know. */
export function followFolder(files: Files, workdir: string, listener: Listener): () => void {
  const listeners = listenersOf(files)
  const present = listeners.get(workdir)
  const all = present ?? new Set<Listener>()
  all.add(listener)
  if (!present) {
    listeners.set(workdir, all)
    void watch(files, workdir)
  }
  return () => {
    all.delete(listener)
    // The second check matters when a stop is called again after others began anew: its old empty
    // set is no longer the one in the map, so their watch must stay.
    if (all.size || listeners.get(workdir) !== all) return
    listeners.delete(workdir)
    files.unwatch({ workdir }).catch((failure: unknown) => log.warn('unwatch failed', failure))
  }
}

function listenersOf(files: Files): Listeners {
  const known = followed.get(files)
  if (known) return known
  const listeners: Listeners = new Map()
  followed.set(files, listeners)
  files.onChanged(({ workdir, folders }) => {
    for (const tell of listeners.get(workdir) ?? []) tell(folders)
  })
  return listeners
}

async function watch(files: Files, workdir: string): Promise<void> {
  const isWatched = await files.watch({ workdir }).catch((failure: unknown) => {
    log.warn('startWatch failed', failure)
    return false
  })
  if (isWatched) return
  // Without a watcher the user's return to the window is the time to look.
  const look = () => {
    const present = listenersOf(files).get(workdir)
    // Nobody listens any more, so the handler takes itself off at the first focus after that.
    if (!present) return window.removeEventListener('focus', look)
    for (const tell of present) tell(null)
  }
  window.addEventListener('focus', look)
}
