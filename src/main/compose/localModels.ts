import { localModelChannels } from '@marnu/maker-shared/channels'
import { runtimeOfProvider } from '@marnu/maker-shared/channels/localModels'
import type { Core } from './core'
import type { Models } from './models'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Loads with the first look at local models, or when a session uses one. */
export function serveLocalModels(core: Core, { agents }: Sessions, { providers }: Models): void {
  const { userDataDir, router, network } = core
  const localModels = createOnDemand(core)('local models', localModelChannels, async () => {
    const { createLocalModels } = await import('../localModels')
    const environment = agents.userEnvironment
    return createLocalModels({ userDataDir, router, providers, fetch: network.fetch, environment })
  })
  providers.localServers.set(async (providerId) =>
    runtimeOfProvider(providerId) ? (await localModels()).startServer(providerId) : undefined,
  )
}
