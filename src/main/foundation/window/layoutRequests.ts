/*
 * Keeps the workspace layout in a JSON file in the user data folder and serves reading, setting
 * and resetting it to the pages. Requests and the host go through the same store, so both see the
 * same layout and the same checks. No change is pushed from here: whoever makes one gets the
 * resulting layout as the answer.
 */
import path from 'node:path'
import { windowChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import {
  coerceLayout,
  createDefaultLayout,
  createDefaultLayoutPreservingGhostPanels,
  type WorkspaceLayout,
} from '@marnu/maker-shared/workspaceLayout'
import { createLogger } from '../logger'
import { createOverrideSettingsFile } from '../overrideSettings'
import type { Router } from '../router'

export interface LayoutStore {
  getLayout(): WorkspaceLayout
  /** Keeps the value if it is a valid layout, else says why not. */
  setLayout(value: unknown): { readonly layout: WorkspaceLayout } | { readonly rejection: string }
  /** Back to the default, with the panels of ghosts that are open. */
  reset(): { readonly layout: WorkspaceLayout }
}

function createLayoutStore(userDataDir: string): LayoutStore {
  const file = createOverrideSettingsFile<{ readonly layout: WorkspaceLayout }>({
    filePath: () => path.join(userDataDir, 'workspace-layout.json'),
    defaults: () => ({ layout: createDefaultLayout() }),
    // A stored layout that can't be used is replaced by the one coerceLayout supplies, so loading
    // yields a layout in any case. For a new value, setLayout is stricter.
    normalize: (value) => ({ layout: coerceLayout((value as { layout?: unknown } | null)?.layout).layout }),
    log: createLogger('workspace-layout'),
    label: 'workspace layout',
    maxBytes: 1024 * 1024,
    logLoadedValue: false,
  })
  const store = (layout: WorkspaceLayout) => {
    file.write('layout', layout)
    // Answers with what the file yields after the write, not with the argument.
    return { layout: file.read().layout }
  }
  return {
    getLayout: () => file.read().layout,
    setLayout(value) {
      const { layout, fallback, reason } = coerceLayout(value)
      // A fallback means the value itself wasn't usable. It is refused rather than stored, so a
      // bad request can't overwrite the user's layout.
      return fallback ? { rejection: reason ?? 'invalid' } : store(layout)
    },
    // The current layout is needed to find the panels that have to survive the reset.
    reset: () => store(createDefaultLayoutPreservingGhostPanels(file.read().layout)),
  }
}

/** Serves the pane layout of the main window; the answer lets the host itself put panels into it. */
export function registerLayoutRequests({ router, userDataDir }: { router: Router; userDataDir: string }) {
  const store = createLayoutStore(userDataDir)
  const dispose = router.serve(windowChannels.layout, {
    get: () => ({ layout: store.getLayout() }),
    set(_caller, value) {
      const result = store.setLayout(value)
      // The store reports a rejection as a value, for the host to handle; a page gets it as an
      // error.
      if ('rejection' in result) throwIpcError('INVALID_PARAMS', `invalid layout: ${result.rejection}`)
      return result
    },
    reset: () => store.reset(),
  })
  return { store, dispose }
}
