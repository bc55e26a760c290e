import { sidebarOrderChannels } from '@marnu/maker-shared/channels'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'

/** How the user has arranged the sidebar. It loads with the first window that has one. */
export function serveArrangement(core: Core, { captureOwner }: Data): void {
  const { router, accounts } = core
  createOnDemand(core)('arrangement', sidebarOrderChannels, async () => {
    const { createProjects } = await import('../projects')
    return createProjects({ router, captureOwner, accounts })
  })
}
