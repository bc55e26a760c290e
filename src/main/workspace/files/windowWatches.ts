/*
 * Connects folder watches to windows and pushes changes to them. Watches are kept under the path
 * the window gave, while the watcher gets the real path, so `unwatch` and the pushed events use
 * the window's own spelling.
 */
import fs from 'node:fs/promises'
import { fileBrowserChannels } from '@marnu/maker-shared/channels'
import type { AppWindow } from '../../../shell/types'
import type { Router } from '../../foundation/router'
import type { WatcherHostClient } from './watching/watcherHostClient'

interface WindowWatch {
  readonly isWatched: Promise<boolean>
  stop(): void
}

/** Which working directories each window follows. What it follows ends with its page. */
export function createWindowWatches(watcher: WatcherHostClient, router: Pick<Router, 'pushTo'>) {
  const byWindow = new Map<AppWindow, Map<string, WindowWatch>>()

  function endAll(window: AppWindow) {
    for (const watch of byWindow.get(window)?.values() ?? []) watch.stop()
    byWindow.get(window)?.clear()
  }

  function watchesOf(window: AppWindow): Map<string, WindowWatch> {
    const present = byWindow.get(window)
    if (present) return present
    const made = new Map<string, WindowWatch>()
    byWindow.set(window, made)
    window.on('crashed', () => endAll(window))
    window.on('closed', () => {
      endAll(window)
      byWindow.delete(window)
    })
    return made
  }

  return {
    async watch(window: AppWindow, workdir: string): Promise<boolean> {
      // The watcher tells real paths.
      const root = await fs.realpath(workdir)
      // The window can close while the path is resolved. Registering it then would wait for a
      // `closed` event that has already passed.
      if (!window.isAlive()) return false
      const watches = watchesOf(window)
      // Nothing is awaited between this lookup and the `set` below, so two overlapping calls for
      // one directory share a single watch.
      const watch =
        watches.get(workdir) ??
        watcher.watch(root, (folders) =>
          router.pushTo(window, fileBrowserChannels.fileBrowser.onChanged, { workdir, folders }),
        )
      watches.set(workdir, watch)
      return watch.isWatched
    },
    unwatch(window: AppWindow, workdir: string) {
      byWindow.get(window)?.get(workdir)?.stop()
      byWindow.get(window)?.delete(workdir)
    },
    dispose() {
      // `endAll` stops the watches but leaves the window's empty map, since its listeners stay
      // attached; `clear` then drops the maps.
      for (const window of byWindow.keys()) endAll(window)
      byWindow.clear()
    },
  }
}
