import { sidebarWindowChannels } from '@marnu/maker-shared/channels'
import type { createMainWindow } from '../foundation/window/mainWindow'
import { createSidebarWindow } from '../foundation/window/sidebarWindow'
import { createUsageWindow } from '../foundation/window/usageWindow'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'

/** The right sidebar: the tabs that each session keeps there, and the windows that it can have. */
export function serveSidebar(
  core: Core,
  { captureOwner }: Data,
  mainWindow: ReturnType<typeof createMainWindow>,
): void {
  const { shell, router, accounts } = core
  createOnDemand(core)('sidebar tabs', sidebarWindowChannels.rightSidebarTabs, async () => {
    const { createSidebarTabs } = await import('../sidebarTabs')
    return createSidebarTabs({ accounts, router, captureOwner })
  })
  createSidebarWindow({ shell, router, mainWindow })
  createUsageWindow({ shell, router, mainWindow })
}
