import path from 'node:path'
import {
  fileBrowserChannels,
  pastSessionChannels,
  resourceUsageChannels,
  reviewChannels,
} from '@marnu/maker-shared/channels'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** What the first window doesn't need: each loads with the first request for it. */
export function serveOnDemand(core: Core, { captureOwner, workspaceFiles }: Data, { agents }: Sessions): void {
  const { shell, router, accounts, texts, userDataDir, isPathAllowed } = core
  const onDemand = createOnDemand(core)
  onDemand('file browser', fileBrowserChannels, async () => {
    const { createFileBrowser } = await import('../workspace/files')
    return createFileBrowser({ shell, router, accounts, isPathAllowed })
  })
  onDemand('past sessions', pastSessionChannels, async () => {
    const { createPastSessions } = await import('../agents/pastSessions')
    const workersDir = path.join(shell.paths.app, 'dist/workers')
    return createPastSessions({
      captureOwner,
      router,
      userDataDir,
      workersDir,
      environment: agents.userEnvironment,
      storePicture: workspaceFiles.storePicture,
    })
  })
  onDemand('resource usage', resourceUsageChannels, async () => {
    const { createResourceUsage } = await import('../foundation/resources')
    return createResourceUsage({ router, processes: agents.processes })
  })
  onDemand('review', reviewChannels, async () => {
    const { createReview } = await import('../workspace/review')
    return createReview({ router, dialogs: shell.dialogs, opener: shell.opener, text: texts.t, captureOwner })
  })
}
