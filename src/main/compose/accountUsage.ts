import { accountUsageChannels } from '@marnu/maker-shared/channels'
import type { Core } from './core'
import type { Models } from './models'
import { createOnDemand } from './onDemand'

/** Asked by who looks at what is left. */
export function serveAccountUsage(core: Core, { providers }: Models): void {
  const { router, accounts, network } = core
  createOnDemand(core)('account usage', accountUsageChannels, async () => {
    const { createAccountUsage } = await import('../accountUsage')
    return createAccountUsage({ router, accounts, providers, fetch: network.fetch })
  })
}
