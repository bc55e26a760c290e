import path from 'node:path'
import { ghostChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Plug-ins, for the user and for agents. */
export function connectGhosts(core: Core, { captureOwner, media }: Data, { refreshAgents }: Sessions): void {
  const { shell, router, accounts, texts, readySteps } = core
  const load = async () => {
    const { createGhosts } = await import('../ghosts')
    return createGhosts({
      ...{ shell, router, media, owner: captureOwner(), ownerDir: accounts.ownerScopedUserDataPath() },
      ...{ secrets: accounts.secrets, dialogs: shell.dialogs, t: texts.t, language: texts.getResolvedMainLocale },
      shippedDir: path.join(shell.paths.resources, 'ghosts'),
      identity: () => null,
      showMedia: () => {},
      openLink: () => {},
      onAccessChanged: refreshAgents,
      log: createLogger('plug-ins'),
    })
  }
  const ghosts = createOnDemand(core)('plug-ins', ghostChannels, load, { ofOwner: true })
  accounts.onOwnerOpened(() => readySteps.add('plug-ins', async () => (await ghosts()).builtin.provideAll()))
}
