import { sidebarOrderChannels } from '@marnu/maker-shared/channels'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** How the user has arranged projects and sessions. It loads with the first window that has a sidebar. */
export function serveArrangement(core: Core, { captureOwner, dialogueRoot }: Data, { tools }: Sessions): void {
  const { router, accounts } = core
  const projects = createOnDemand(core)('arrangement', sidebarOrderChannels, async () => {
    const { createProjects } = await import('../projects')
    return createProjects({ router, captureOwner, accounts, dialogueRoot })
  })
  tools.extendHelper(async (registry) => {
    const { addProjectTools } = await import('../tools/helper/projects')
    addProjectTools(registry, async () => (await projects()).registered)
  })
}
