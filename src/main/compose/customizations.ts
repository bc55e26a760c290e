import path from 'node:path'
import { customizationChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import type { Core } from './core'
import { createOnDemand } from './onDemand'

/** What the agents find for a folder, and how it carries over between them. */
export function serveCustomizations(core: Core): void {
  const { shell, router, texts } = core
  const { folderTrust: _, ...channels } = customizationChannels
  createOnDemand(core)('customizations', channels, async () => {
    const [{ createCustomizations }, { createUserEnvironment }] = await Promise.all([
      import('../agents/customizations'),
      import('../agents/environment'),
    ])
    const log = createLogger('customizations')
    return createCustomizations({
      router,
      text: texts.t,
      log,
      workersDir: path.join(shell.paths.app, 'dist/workers'),
      environment: createUserEnvironment({ log }),
    })
  })
}
