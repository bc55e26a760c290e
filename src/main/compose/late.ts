import { fileBrowserChannels, reviewChannels } from '@marnu/maker-shared/channels'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'

/** What the first window doesn't need: each loads with the first request for it. */
export function serveOnDemand(core: Core, { captureOwner }: Data): void {
  const { shell, router, accounts, texts, isPathAllowed } = core
  const onDemand = createOnDemand(core)
  onDemand('file browser', fileBrowserChannels, async () => {
    const { createFileBrowser } = await import('../workspace/files')
    return createFileBrowser({ shell, router, accounts, isPathAllowed })
  })
  onDemand('review', reviewChannels, async () => {
    const { createReview } = await import('../workspace/review')
    return createReview({ router, dialogs: shell.dialogs, opener: shell.opener, text: texts.t, captureOwner })
  })
}
