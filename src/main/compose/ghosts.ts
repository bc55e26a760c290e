import path from 'node:path'
import { createLogger } from '../foundation/logger'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'

/** Plug-ins, for the user and for agents. */
export function connectGhosts(core: Core, { captureOwner, media }: Data): void {
  const { shell, accounts, texts, readySteps } = core
  const log = createLogger('plug-ins')
  const ghosts = createOnDemand(core)(
    'plug-ins',
    {},
    async () => {
      const { createGhosts } = await import('../ghosts')
      return createGhosts({
        ...{
          shell,
          media,
          log,
          secrets: accounts.secrets,
          owner: captureOwner(),
          ownerDir: accounts.ownerScopedUserDataPath(),
        },
        shippedDir: path.join(shell.paths.resources, 'ghosts'),
        identity: () => null,
        language: texts.getResolvedMainLocale,
        showMedia: () => {},
        openLink: () => {},
      })
    },
    { ofOwner: true },
  )
  accounts.onOwnerOpened(() =>
    readySteps.add('plug-ins', async () => {
      await (await ghosts()).builtin.provideAll()
    }),
  )
}
