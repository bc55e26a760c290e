import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig, ProviderModelsResult } from '@marnu/maker-shared/channels/providers'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { DEFAULT_WIRE_PROTOCOL } from '@marnu/model-providers/wireProtocols'
import type { ModelCatalogStore } from '../catalog/types'
import { parseCustomProviderConfig } from '../customProviderConfig'
import type { CustomProviders } from '../customProviders'
import { withFoundModels } from '../import/findModels'
import { configOfPreset } from '../import/presetConfig'
import type { ProbeRequest } from '../probe'
import { staysWithinOrigins } from '../providerCredentials'
import { providerRequestHeaders } from '../requestHeaders'
import type { ConnectedLogin } from '.'

export interface ServiceConnectionOptions {
  readonly catalog: Pick<ModelCatalogStore, 'getActiveCatalog'>
  readonly customProviders: Pick<CustomProviders, 'get' | 'save' | 'replaceKeys'>
  readonly fetchModels: (request: ProbeRequest) => Promise<ProviderModelsResult>
}

const withKeys = (agents: readonly AgentKind[], key: string) => Object.fromEntries(agents.map((agent) => [agent, key]))

/** Makes a provider out of a login, with the models that it offers. One that is there gets the new login. */
export function createServiceConnection({ catalog, customProviders, fetchModels }: ServiceConnectionOptions) {
  /** Another account of the same service can have its models elsewhere. */
  async function follow(providerId: string, address: string): Promise<void> {
    const stored = await customProviders.get(providerId)
    const isThere = !stored || Object.values(stored.runtimes).every(({ baseUrl }) => baseUrl === address)
    if (!isThere) await customProviders.save({ provider: movedTo(address, stored) })
  }

  return async (providerId: string, { key, headers, address }: ConnectedLogin): Promise<void> => {
    const { providers, presets } = catalog.getActiveCatalog()
    const existing = providers.find(({ id }) => id === providerId)
    const preset = presets.find(({ id }) => id === providerId)
    if (existing?.auth.method === 'oauth') return address ? follow(providerId, address) : undefined
    if (!preset) return throwIpcError('NOT_FOUND', `nobody signs in to provider '${providerId}'`)
    const made = parseCustomProviderConfig({ ...configOfPreset(preset), auth: { method: key ? 'apiKey' : 'oauth' } })
    if (existing) {
      const check = () => {
        const isSame = AGENT_KINDS.every((agent) => isReachedAlike(existing, agent, made.runtimes[agent]))
        if (!key || !isSame) throwIpcError('ALREADY_EXISTS', `"${existing.name}" has another address. Remove it first.`)
      }
      check()
      return customProviders.replaceKeys(providerId, withKeys(existing.agents, key ?? ''), check)
    }
    const config = address ? movedTo(address, made) : made
    const provider = await withFoundModels(config, async (agent) => {
      const { baseUrl = '', modelsUrl, wireProtocol = DEFAULT_WIRE_PROTOCOL[agent] } = config.runtimes[agent] ?? {}
      const own = providerRequestHeaders({ wireProtocol, upstream: baseUrl })
      return fetchModels({
        agent,
        baseUrl,
        wireProtocol,
        ...(modelsUrl ? { modelsUrl } : {}),
        headers: { ...own, ...headers },
      })
    })
    await customProviders.save({ provider, ...(key ? { apiKeys: withKeys(AGENT_KINDS, key) } : {}) })
  }
}

function movedTo(address: string, config: CustomProviderConfig): CustomProviderConfig {
  const runtimes = Object.entries(config.runtimes).map(([agent, runtime]) => {
    return [agent, { ...runtime, baseUrl: address, modelsUrl: `${address}/models` }]
  })
  return { ...config, runtimes: Object.fromEntries(runtimes) }
}

function isReachedAlike(
  { routing }: CatalogProvider,
  agent: AgentKind,
  runtime: Parameters<typeof staysWithinOrigins>[1] | undefined,
): boolean {
  const own = routing[agent]
  if (!own) return true
  return runtime !== undefined && staysWithinOrigins({ baseUrl: own.upstream, modelsUrl: own.modelsUrl }, runtime)
}
