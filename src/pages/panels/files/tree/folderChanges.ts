import type { FolderChanges } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../../host'
import { createPageLogger } from '../../../log'

type Listener = (folders: FolderChanges['folders']) => void

const log = createPageLogger('renderer/file-browser')
const listeners = new Map<string, Set<Listener>>()
let isListening = false

/** Tells what changes below a working directory. The host follows it once for all who want to know. */
export function followFolder(workdir: string, listener: Listener): () => void {
  if (!isListening) {
    isListening = true
    hostBridge.fileBrowser.onChanged(({ workdir: changed, folders }) => {
      for (const tell of listeners.get(changed) ?? []) tell(folders)
    })
  }
  const present = listeners.get(workdir)
  const all = present ?? new Set<Listener>()
  all.add(listener)
  if (!present) {
    listeners.set(workdir, all)
    void watch(workdir)
  }
  return () => {
    all.delete(listener)
    if (all.size || listeners.get(workdir) !== all) return
    listeners.delete(workdir)
    hostBridge.fileBrowser.unwatch({ workdir }).catch((failure: unknown) => log.warn('unwatch failed', failure))
  }
}

async function watch(workdir: string): Promise<void> {
  const isWatched = await hostBridge.fileBrowser.watch({ workdir }).catch((failure: unknown) => {
    log.warn('startWatch failed', failure)
    return false
  })
  if (isWatched) return
  // Without a watcher the user's return to the window is the time to look.
  const look = () => {
    const present = listeners.get(workdir)
    if (!present) return window.removeEventListener('focus', look)
    for (const tell of present) tell(null)
  }
  window.addEventListener('focus', look)
}
