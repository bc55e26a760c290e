/*
 * Serves the customization requests of pages by a part that is imported on demand, handing it the
 * user's environment from the sessions and the folder of the owner.
 */
import { customizationChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import type { Core } from './core'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** What the agents find for a folder, and how it carries over between them. */
export function serveCustomizations(core: Core, { agents }: Sessions): void {
  const { shell, router, texts, accounts } = core
  // Takes folderTrust out of the channels served here, so that a request for it does not load this
  // part. The underscore merely names the piece that is dropped.
  const { folderTrust: _, ...channels } = customizationChannels
  createOnDemand(core)('customizations', channels, async () => {
    const { createCustomizations } = await import('../agents/customizations')
    return createCustomizations({
      router,
      ownerDir: accounts.ownerScopedUserDataPath,
      text: texts.t,
      log: createLogger('customizations'),
      workersDir: shell.paths.workers,
      environment: agents.userEnvironment,
    })
  })
}
