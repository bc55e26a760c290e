/*
 * Sets up what belongs to the right sidebar. Requests about its tabs are answered by code that
 * loads on demand and reads the current owner's data, while its windows are registered at once,
 * since both need the main window.
 */
import { sidebarWindowChannels } from '@marnu/maker-shared/channels'
import type { createMainWindow } from '../foundation/window/mainWindow'
import { createSidebarWindow } from '../foundation/window/sidebarWindow'
import { createUsageWindow } from '../foundation/window/usageWindow'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'

/** The tabs that each session keeps in the right sidebar. */
export function serveSidebarTabs(core: Core, { captureOwner }: Data) {
  const { router, accounts } = core
  // The loader is returned too, so that the caller can reach the tabs without going through a
  // request.
  return createOnDemand(core)('sidebar tabs', sidebarWindowChannels.rightSidebarTabs, async () => {
    const { createSidebarTabs } = await import('../sidebarTabs')
    return createSidebarTabs({ accounts, router, captureOwner })
  })
}

/** The windows that the right sidebar can have. */
export function serveSidebar({ shell, router }: Core, mainWindow: ReturnType<typeof createMainWindow>): void {
  createSidebarWindow({ shell, router, mainWindow })
  createUsageWindow({ shell, router, mainWindow })
}
