/*
 * Starts text searches and pushes their events to the window that asked. `running` holds the
 * cancel function of each window's latest search; a new search, a matching `cancel`, a crash, the
 * closing of the window and `dispose` all go through it.
 */
import path from 'node:path'
import { fileBrowserChannels, type TextSearch } from '@marnu/maker-shared/channels'
import type { AppWindow } from '../../../shell/types'
import type { PathGuard } from '../../foundation/requests'
import type { Router } from '../../foundation/router'
import { findRipgrep } from './ripgrep'
import { startTextSearch } from './textSearch'

interface RunningSearch {
  readonly searchId: string
  readonly cancel: () => void
}

/** One search for each window: the next one takes its place, and it ends with its window. */
export function createWindowSearches(router: Pick<Router, 'pushTo'>, isPathAllowed: PathGuard) {
  const known = new Set<AppWindow>()
  const running = new Map<AppWindow, RunningSearch>()

  function cancel(window: AppWindow) {
    running.get(window)?.cancel()
    running.delete(window)
  }

  return {
    start(window: AppWindow, search: TextSearch) {
      // Attaches the listeners once per window, however many searches it starts. A crash leaves
      // the window in `known` because its listeners stay attached.
      if (!known.has(window)) {
        known.add(window)
        window.on('crashed', () => cancel(window))
        window.on('closed', () => {
          cancel(window)
          known.delete(window)
        })
      }
      cancel(window)
      const cancelSearch = startTextSearch(search, {
        program: findRipgrep(),
        isPathShown: (relPath) => isPathAllowed(path.join(search.workdir, relPath)),
        onEvent: (event) => router.pushTo(window, fileBrowserChannels.fileBrowser.onSearchEvent, event),
      })
      running.set(window, { searchId: search.searchId, cancel: cancelSearch })
    },
    cancel(window: AppWindow, searchId: string) {
      // A late request to cancel a search that has been replaced carries the old id and leaves the
      // current one running.
      if (running.get(window)?.searchId === searchId) cancel(window)
    },
    dispose() {
      // A Map may lose the current key while its keys are iterated, so no copy is needed.
      for (const window of running.keys()) cancel(window)
    },
  }
}
