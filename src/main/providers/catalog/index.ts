import fs from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig } from '@marnu/maker-shared/channels/providers'
import type { CatalogModel, CatalogProvider, ModelCatalog } from '@marnu/maker-shared/modelCatalog'
import { parseCatalogDocument } from '@marnu/model-providers/catalogDocument'
import { isProviderDisabled } from '@marnu/model-providers/disableOverrides'
import { type LocalOverrides, NO_LOCAL_OVERRIDES, parseLocalOverrides } from '@marnu/model-providers/localOverrides'
import { computeMerged, type DiscoveredModel, discoveryKey, type ModelPlaneWarning } from '@marnu/model-providers/merge'
import { getCatalogModelContextWindow } from '@marnu/model-providers/modelDescriptors'
import { backfillPresets } from '@marnu/model-providers/presets'
import { selectNewerModelRegistry } from '@marnu/model-providers/registryRevisions'
import { shippedCatalog } from '@marnu/model-providers/shippedCatalog'
import type { Accounts } from '../../accounts/types'
import { errorCode, errorText } from '../../foundation/errorCode'
import { Listeners } from '../../foundation/listeners'
import { createLogger } from '../../foundation/logger'
import type { Network } from '../../foundation/network'
import { buildSource, fetchText, readCatalogFile } from './catalogSource'
import { createDisableOverrideStore } from './disableOverrideStore'
import { readCatalogLkg, writeCatalogLkg } from './lastKnownGood'
import { CATALOG_REFETCH_INTERVAL_MS } from './limits'
import { createPresentationStore } from './presentationStore'
import type { ModelCatalogStore } from './types'
import { createVisibilityMirror } from './visibilityMirror'

export type * from './types'

export interface ModelCatalogStoreOptions {
  readonly userDataDir: string
  readonly accounts: Pick<Accounts, 'getActiveAppSession' | 'ownerScopedUserDataPath'>
  readonly network: Pick<Network, 'fetch' | 'getClientEndpoint'>
  readonly env?: Readonly<Record<string, string | undefined>>
  readonly now?: () => number
  /** What ships with the app. Reading it takes a while. */
  readonly shipped?: ModelCatalog
}

/** Starts with what ships, so the catalog is there at once; `refresh` brings in whatever else is known. */
export function createModelCatalogStore(options: ModelCatalogStoreOptions): ModelCatalogStore {
  const { userDataDir, accounts, network, env = process.env, now = Date.now, shipped = shippedCatalog() } = options
  const log = createLogger('model-catalog')
  const stopped = new AbortController()
  const listeners = new Listeners<[ModelCatalog]>('model catalog', log)
  const discovered = new Map<string, readonly DiscoveredModel[]>()
  const discoveredMedia = new Map<string, readonly CatalogModel[]>()
  let document = shipped
  let accountProviders: readonly CatalogProvider[] = []
  let userProviders: readonly CustomProviderConfig[] = []
  let sharedProviders: readonly CatalogProvider[] = []
  let overrides: LocalOverrides = NO_LOCAL_OVERRIDES
  let merged: ReturnType<typeof computeMerged> | undefined
  let noticePending = false
  let loggedWarnings: readonly ModelPlaneWarning[] = []
  let refreshing: Promise<void> | undefined
  let refetchTimer: NodeJS.Timeout | undefined

  const ownerFile = (name: string) => ({
    filePath: () => accounts.ownerScopedUserDataPath(name),
    hasOwner: () => accounts.getActiveAppSession().dataOwnerId !== null,
    log,
    onChanged: markChanged,
  })
  const disableOverrides = createDisableOverrideStore(ownerFile('model-access-overrides.json'))
  const presentations = createPresentationStore(ownerFile('provider-presentation.json'))

  function current(): ReturnType<typeof computeMerged> {
    merged ??= computeMerged({
      document,
      discovered,
      discoveredMedia,
      accountProviders,
      userProviders,
      sharedProviders,
      overrides,
      disabled: disableOverrides.read(),
      today: new Date(now()).toISOString().slice(0, 10),
    })
    return merged
  }

  /** Several layers often change in one go; their readers are told once. */
  function markChanged(): void {
    merged = undefined
    if (noticePending || stopped.signal.aborted) return
    noticePending = true
    queueMicrotask(() => {
      noticePending = false
      if (stopped.signal.aborted) return
      const { catalog, warnings } = current()
      logModelPlaneWarnings(warnings)
      listeners.call(catalog)
    })
  }

  function logModelPlaneWarnings(warnings: readonly ModelPlaneWarning[]): void {
    if (isDeepStrictEqual(warnings, loggedWarnings)) return
    loggedWarnings = warnings
    if (!warnings.length) return
    const fields = { count: warnings.length, samples: warnings.slice(0, 5) }
    log.warn('model plane ignored inconsistent registry/local entries', fields)
  }

  function installActiveCatalog(next: ModelCatalog, { force = false } = {}): boolean {
    const installed = next === shipped ? shipped : completed(next)
    if (!force && isDeepStrictEqual(installed, document)) return false
    document = installed
    markChanged()
    return true
  }

  function completed(next: ModelCatalog): ModelCatalog {
    const modelRegistry = next.modelRegistry ?? document.modelRegistry ?? shipped.modelRegistry
    return { ...next, presets: backfillPresets(next.presets, shipped.presets), ...(modelRegistry && { modelRegistry }) }
  }

  /** An app that was updated since ships newer data than an old copy holds. */
  function installUnlessOlder(candidate: ModelCatalog): void {
    installActiveCatalog(selectNewerModelRegistry(candidate, shipped).fromFallback ? shipped : candidate)
  }

  async function loadLocalOverrides(): Promise<void> {
    const file = path.join(userDataDir, 'model-catalog-overrides.json')
    try {
      const next = parseLocalOverrides(JSON.parse(await fs.readFile(file, 'utf8')))
      if (isDeepStrictEqual(next, overrides)) return
      overrides = next
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') {
        // The user may be in the middle of an edit: what was read last stays in force.
        log.warn('the local model overrides cannot be read', { file, error: errorText(error) })
        return
      }
      if (overrides === NO_LOCAL_OVERRIDES) return
      overrides = NO_LOCAL_OVERRIDES
    }
    markChanged()
  }

  async function loadCatalog(): Promise<void> {
    const source = buildSource({ env, modelAccessApiBaseUrl: () => network.getClientEndpoint('modelAccessApiBaseUrl') })
    if (source.localPath) {
      installActiveCatalog(parseCatalogDocument(JSON.parse(await readCatalogFile(source.localPath))))
      return
    }
    const { url } = source
    if (!url) return
    if (document === shipped) installLastKnownGood(url)
    const text = await fetchText(network.fetch, url, source.remoteBudgetMs, stopped.signal)
    if (stopped.signal.aborted) return
    installUnlessOlder(keepCopy(url, text))
  }

  function installLastKnownGood(scope: string): void {
    try {
      const text = readCatalogLkg(userDataDir, scope)
      if (text !== undefined) installUnlessOlder(parseCatalogDocument(JSON.parse(text)))
    } catch (error) {
      log.warn('the last known good model catalog cannot be read', { error: errorText(error) })
    }
  }

  /** A full disk must not keep a good catalog from being used. */
  function keepCopy(scope: string, text: string): ModelCatalog {
    const candidate = parseCatalogDocument(JSON.parse(text))
    try {
      return writeCatalogLkg(userDataDir, scope, text)
    } catch (error) {
      log.warn('the model catalog cannot be kept for later', { error: errorText(error) })
      return candidate
    }
  }

  async function refresh(): Promise<void> {
    clearTimeout(refetchTimer)
    await loadLocalOverrides()
    try {
      await loadCatalog()
    } catch (error) {
      if (!stopped.signal.aborted) log.warn('the model catalog cannot be loaded', { error: errorText(error) })
    }
    if (stopped.signal.aborted) return
    refetchTimer = setTimeout(() => void store.refresh(), CATALOG_REFETCH_INTERVAL_MS)
    refetchTimer.unref()
  }

  function setDiscoveredModels(
    providerId: string,
    agent: AgentKind,
    models: readonly DiscoveredModel[],
    { source = 'account' }: { readonly source?: 'list' | 'account' } = {},
  ): void {
    const key = discoveryKey(providerId, agent)
    const before = discovered.get(key) ?? []
    const next = source === 'list' ? models.map((model) => withEarlierKnowledge(model, before)) : models
    if (isDeepStrictEqual(next, before)) return
    if (next.length) discovered.set(key, next)
    else discovered.delete(key)
    markChanged()
  }

  const store: ModelCatalogStore = {
    ...createVisibilityMirror(),
    disableOverrides,
    presentations,
    getActiveCatalog: () => current().catalog,
    getSelectableCatalog() {
      const { catalog } = current()
      const disabled = disableOverrides.read()
      const providers = catalog.providers.filter(({ id }) => !isProviderDisabled(disabled, id))
      return { ...catalog, providers }
    },
    onChanged: (listener) => listeners.add(listener),
    installActiveCatalog,
    setAccountProviders(providers) {
      if (isDeepStrictEqual(providers, accountProviders)) return
      accountProviders = providers
      markChanged()
    },
    setSharedProviders(providers) {
      if (isDeepStrictEqual(providers, sharedProviders)) return
      sharedProviders = providers
      markChanged()
    },
    setUserProviders(configs) {
      if (isDeepStrictEqual(configs, userProviders)) return
      userProviders = [...configs]
      markChanged()
    },
    setDiscoveredModels,
    setDiscoveredMediaModels(providerId, kind, models) {
      const key = discoveryKey(providerId, kind)
      if (models) discoveredMedia.set(key, models)
      else discoveredMedia.delete(key)
      markChanged()
    },
    getCatalogModelContextWindow: (providerId, agent, modelId, prefix) =>
      getCatalogModelContextWindow(current().catalog, providerId, agent, modelId, prefix),
    modelWarnings: () => current().warnings,
    refresh() {
      refreshing ??= refresh().finally(() => {
        refreshing = undefined
      })
      return refreshing
    },
    dispose() {
      stopped.abort()
      clearTimeout(refetchTimer)
      listeners.clear()
    },
  }
  return store
}

/** A plain list names the models; what the account said of them earlier still holds. */
function withEarlierKnowledge(model: DiscoveredModel, before: readonly DiscoveredModel[]): DiscoveredModel {
  const earlier = before.find(({ id }) => id === model.id)
  if (!earlier) return model
  const { contextWindow, contextWindowInherited, contextWindowMax, supportsImageInput } = earlier
  return {
    ...model,
    ...(contextWindow !== undefined && !contextWindowInherited ? { contextWindow } : {}),
    ...(contextWindowMax === undefined ? {} : { contextWindowMax }),
    ...(supportsImageInput === undefined ? {} : { supportsImageInput }),
  }
}
