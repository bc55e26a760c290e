import fs from 'node:fs'
import path from 'node:path'
import { localModelChannels } from '@marnu/maker-shared/channels'
import { runtimeOfProvider } from '@marnu/maker-shared/channels/localModels'
import type { LocalModels } from '../localModels'
import type { Core } from './core'
import type { Models } from './models'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Loads with the first look at local models, or when a session uses one. */
export function serveLocalModels(core: Core, { agents }: Sessions, { providers }: Models): void {
  const { userDataDir, router, network, readySteps, quit } = core
  let made: LocalModels | undefined
  const localModels = createOnDemand(core)('local models', localModelChannels, async () => {
    const { createLocalModels } = await import('../localModels')
    const environment = agents.userEnvironment
    made = await createLocalModels({ userDataDir, router, providers, fetch: network.fetch, environment })
    return made
  })
  quit.addActivity('model downloads', () => made?.isFetching() ?? false)
  // A crash leaves its servers behind, with all the memory that they take.
  readySteps.add('left-over model servers', async () => {
    const records = ['ollama', 'llama.cpp'].map((name) => path.join(userDataDir, 'local-models', name, 'server.json'))
    if (records.some((record) => fs.existsSync(record))) await localModels()
  })
  // Requests go straight to the server, and one that is refused has it started. Only Ollama knows by itself what it needs for
  // a model: the others are looked after before the first request for each, and again when something has changed.
  // Agents send several at once: they all wait for the same start.
  const ready = new Map<string, Promise<string | undefined>>()
  providers.onProvidersChanged(() => ready.clear())
  providers.localServers.set(async ({ providerId, modelId, hasRefused }) => {
    const runtime = runtimeOfProvider(providerId)
    const mark = `${providerId} ${modelId}`
    if (!runtime || (!hasRefused && runtime === 'ollama')) return undefined
    const models = await localModels()
    const known = hasRefused ? undefined : ready.get(mark)
    const starting = known ?? models.startServer(providerId, modelId)
    ready.set(mark, starting)
    const outage = await starting
    if (outage && ready.get(mark) === starting) ready.delete(mark)
    if (known && !outage) await models.keepReady(providerId, modelId)
    return outage
  })
}
