import path from 'node:path'
import { errorText } from '../../../foundation/errorCode'
import { CHANGES_TOGETHER_MS, MAX_CHANGED_FOLDERS } from '../limits'
import { UNWANTED_FOLDERS } from '../lookup/fileListing'
import type { WatcherReport, WatcherRequest } from './watcherProtocol'

interface Subscription {
  unsubscribe(): Promise<void>
}

/** Calls back with what was changed below a folder. */
export type Subscribe = (
  root: string,
  callback: (error: Error | null, events: readonly { readonly path: string }[]) => void,
  options: { readonly ignore: RegExp[] },
) => Promise<Subscription>

// Nobody wants to hear of these, and on some systems each watched folder costs. One pattern is asked about each file many
// times faster than one for each name.
const names = [...UNWANTED_FOLDERS].map((name) => name.replaceAll('.', '\\.'))
const ignore = [new RegExp(`[/\\\\](?:${names.join('|')})(?:[/\\\\]|$)`)]

/** Watches folders with all that is below them, and tells in which of them something has changed. */
export function createFolderWatches(subscribe: Subscribe, report: (message: WatcherReport) => void) {
  const watches = new Map<string, Promise<Subscription | null>>()

  function watch(root: string): Promise<Subscription | null> {
    const changes = collectFolders(root, (folders) => {
      if (watches.get(root) === started) report({ kind: 'changed', root, folders })
    })
    const started = subscribe(
      root,
      // After an error it isn't known what was missed.
      (error, events) => changes.add(error ? null : events.map((event) => event.path)),
      { ignore },
    ).then(
      (subscription) => {
        report({ kind: 'watching', root })
        return subscription
      },
      (error) => {
        if (watches.get(root) === started) watches.delete(root)
        report({ kind: 'failed', root, error: errorText(error) })
        return null
      },
    )
    return started
  }

  return ({ kind, root }: WatcherRequest): void => {
    const present = watches.get(root)
    if (kind === 'watch') {
      if (present) report({ kind: 'watching', root })
      else watches.set(root, watch(root))
      return
    }
    watches.delete(root)
    void present?.then((subscription) => subscription?.unsubscribe()).catch(() => {}) // the folder may be gone
  }
}

/** A checkout changes thousands of files at once: their folders are told together. */
function collectFolders(root: string, tell: (folders: readonly string[] | null) => void) {
  let folders: Set<string> | null = new Set()
  let isWaiting = false
  const flush = () => {
    isWaiting = false
    const told = folders
    folders = new Set()
    tell(told && [...told])
  }
  return {
    add(paths: readonly string[] | null) {
      for (const changed of paths ?? []) {
        folders?.add(path.relative(root, path.dirname(changed)).split(path.sep).join('/'))
        if (folders && folders.size > MAX_CHANGED_FOLDERS) folders = null
      }
      if (!paths) folders = null
      if (!isWaiting) setTimeout(flush, CHANGES_TOGETHER_MS)
      isWaiting = true
    },
  }
}
