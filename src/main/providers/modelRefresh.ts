import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderModel, ProviderModelsResult } from '@marnu/maker-shared/channels/providers'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { CatalogModel, CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { mergeDiscoveredRuntimeModels } from '@marnu/model-providers/modelMetadata'
import type { ModelCatalogStore } from './catalog/types'
import type { CustomProviders } from './customProviders'
import { type ReadApiKey, storedEndpoint } from './endpoints'
import type { ProbeRequest } from './probe'
import type { LoginProgram, ProviderLogin } from './types'

export interface ModelRefreshOptions {
  readonly catalog: Pick<ModelCatalogStore, 'getActiveCatalog' | 'setDiscoveredModels' | 'setDiscoveredMediaModels'>
  readonly customProviders: Pick<CustomProviders, 'get' | 'replaceIfUnchanged'>
  readonly login: (provider: CatalogProvider) => ProviderLogin | null
  readonly loginProgram: (providerId: string) => LoginProgram | null
  /** Who is logged in with an agent's program. */
  readonly accountOf: (providerId: string) => unknown
  /** Has whoever knows the owner's account ask for its models. */
  readonly askAccount: () => Promise<void>
  readonly isConnected: (provider: CatalogProvider) => boolean
  readonly readKey: ReadApiKey
  readonly fetchModels: (request: ProbeRequest) => Promise<ProviderModelsResult>
  /** Taken before the work and asked after it. */
  readonly captureOwner: () => () => boolean
}

const NO_DISCOVERY: Readonly<Record<string, string>> = {
  anthropic: 'Anthropic model discovery did not produce a current snapshot',
  openai: 'OpenAI model discovery did not apply to the current runtime',
  xai: 'xAI account model discovery did not apply to the current runtime',
}

/** Models that nobody has asked for again since. */
export function takeKnownModels(
  catalog: ModelRefreshOptions['catalog'],
  provider: CatalogProvider,
  known: ProviderLogin,
) {
  const models = known.readKnownModels?.()
  if (models?.length) takeIntoCatalog(catalog, provider, listsOfAccount(provider, models))
}

const listsOfAccount = (provider: CatalogProvider, models: readonly CustomProviderModel[]): FoundLists => ({
  byAgent: new Map(provider.agents.map((agent) => [agent, models])),
  isOfAccount: true,
})

interface FoundLists {
  readonly byAgent: ReadonlyMap<AgentKind, readonly CustomProviderModel[]>
  /** They hold what the account may use, and not all that the provider has. */
  readonly isOfAccount: boolean
}

/** Afterwards only what ships is known. */
export function forgetLoginModels(
  { getActiveCatalog, setDiscoveredModels, setDiscoveredMediaModels }: ModelRefreshOptions['catalog'],
  id: string,
) {
  const provider = getActiveCatalog().providers.find((one) => one.id === id)
  for (const agent of provider?.agents ?? []) setDiscoveredModels(id, agent, [])
  for (const { kind } of MEDIA_MODES) setDiscoveredMediaModels(id, kind, null)
}

const MEDIA_MODES = [
  { kind: 'imageModels', mode: 'image_generation' },
  { kind: 'videoModels', mode: 'video_generation' },
] as const

function takeIntoCatalog(
  catalog: ModelRefreshOptions['catalog'],
  provider: CatalogProvider,
  { byAgent, isOfAccount }: FoundLists,
) {
  for (const [agent, models] of byAgent) {
    const known = new Set(provider.models[agent]?.map(({ id }) => id))
    const discovered = models.map(({ id, name, discoveredMetadata }) => ({
      ...discoveredMetadata,
      id,
      name,
      // A plain list holds far more than anyone wants to choose from.
      ...(isOfAccount || known.has(id) ? {} : { defaultEnabled: false }),
    }))
    catalog.setDiscoveredModels(provider.id, agent, discovered, { source: 'list' })
  }
  for (const { kind, mode } of MEDIA_MODES) {
    const found = [...byAgent.values()].flat().filter(({ discoveredMetadata }) => discoveredMetadata?.mode === mode)
    const media = found.map(({ id, name, discoveredMetadata: { modalities } = {} }): CatalogModel => {
      return { id, name, efforts: [], ...(modalities && { modalities }) }
    })
    // Some lists name only the models that talk.
    if (media.length) catalog.setDiscoveredMediaModels(provider.id, kind, media)
  }
}

/** Asks a provider anew which models it has. */
export function createModelRefresh(options: ModelRefreshOptions): (providerId: string) => Promise<void> {
  const { catalog, customProviders, login, loginProgram, accountOf, isConnected, readKey, fetchModels, captureOwner } =
    options

  /** Fails only when no agent's list came. Agents that ask in the same way share one answer. */
  async function fetchLists(provider: CatalogProvider): Promise<FoundLists> {
    const { listModels } = login(provider) ?? {}
    if (listModels) {
      // The account's server, which logs why, may be out of reach while the models are not.
      const models = await listModels().catch(() => [])
      if (models?.length) return listsOfAccount(provider, models)
      if (!models) throwIpcError('MODEL_ACCESS_FAILED', NO_DISCOVERY[provider.id] ?? 'the login has changed')
    }
    const answers = new Map<string, Promise<ProviderModelsResult>>()
    const lists = new Map<AgentKind, readonly CustomProviderModel[]>()
    let failure: string | undefined
    for (const agent of provider.agents) {
      const routing = provider.routing[agent]
      if (!routing || routing.disabled) continue
      const endpoint = storedEndpoint(provider, agent, routing, readKey)
      const proof = await login(provider)?.readHeaders(agent)
      const request = { ...endpoint, headers: { ...endpoint.headers, ...proof } }
      const key = JSON.stringify([request.modelsUrl ?? [request.baseUrl, request.wireProtocol], request.headers])
      const answer = answers.get(key) ?? fetchModels(request)
      answers.set(key, answer)
      const result = await answer
      if (result.ok) lists.set(agent, result.models)
      else failure ??= result.detail ?? result.code
    }
    if (!lists.size) throwIpcError('MODEL_ACCESS_FAILED', failure ?? `provider '${provider.id}' has no route`)
    return { byAgent: lists, isOfAccount: false }
  }

  async function takeIntoConfiguration(provider: CatalogProvider, isSameOwner: () => boolean): Promise<void> {
    const config = await customProviders.get(provider.id)
    if (!config) return throwIpcError('NOT_FOUND', `there is no provider '${provider.id}'`)
    const lists = await fetchLists(provider)
    if (!isSameOwner()) return
    const runtimes = AGENT_KINDS.flatMap((agent) => {
      const runtime = config.runtimes[agent]
      if (!runtime) return []
      const found = lists.byAgent.get(agent) ?? []
      const models = mergeDiscoveredRuntimeModels(runtime.models, found, runtime.models.length > 0)
      return [[agent, { ...runtime, models }]]
    })
    const written = await customProviders.replaceIfUnchanged(config, {
      ...config,
      runtimes: Object.fromEntries(runtimes),
    })
    if (!written) throwIpcError('PRECONDITION_FAILED', 'the provider was changed while its models were fetched')
  }

  async function takeFromProgram(provider: CatalogProvider, listModels: NonNullable<LoginProgram['listModels']>) {
    const [agent] = provider.agents
    const account = accountOf(provider.id)
    const models = await listModels()
    if (agent && accountOf(provider.id) === account) catalog.setDiscoveredModels(provider.id, agent, models)
  }

  return async (providerId) => {
    const isSameOwner = captureOwner()
    const provider = catalog.getActiveCatalog().providers.find(({ id }) => id === providerId)
    if (!provider) return throwIpcError('NOT_FOUND', `there is no provider '${providerId}'`)
    if (provider.source === 'user') return takeIntoConfiguration(provider, isSameOwner)
    if (provider.auth.method === 'managed') return options.askAccount()
    if (provider.auth.method === 'apiKey' || login(provider)?.isLoggedIn()) {
      const lists = await fetchLists(provider)
      if (isSameOwner()) takeIntoCatalog(catalog, provider, lists)
      return
    }
    const program = loginProgram(providerId)
    if (program?.listModels && accountOf(providerId)) return takeFromProgram(provider, program.listModels)
    // With a login that only its agent uses there is nobody to ask, and what ships holds.
    if (isConnected(provider)) return
    throwIpcError('MODEL_ACCESS_FAILED', NO_DISCOVERY[providerId] ?? 'the login gave no list of models')
  }
}
