import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig } from '@marnu/maker-shared/channels/providers'
import type { CatalogModel, ModelCatalog, ModelCost, ModelMetadata } from '@marnu/maker-shared/modelCatalog'
import type { DisableOverrides } from '@marnu/model-providers/disableOverrides'
import type { ModelPlaneWarning } from '@marnu/model-providers/merge'

/** A model that a provider or an agent reported at run time. */
export interface DiscoveredModel extends ModelMetadata {
  readonly id: string
  readonly name: string
  readonly cost?: ModelCost
  /** False hides the model until the user shows it. */
  readonly defaultEnabled?: boolean
}

/** "list" comes from a model list that knows less than what was found before; "account" is complete. */
export interface DiscoveryOptions {
  readonly source: 'list' | 'account'
}

export interface VisibilityMirrorOptions {
  /** The page hasn't read its storage yet; a mirror from before doesn't count any more. */
  readonly pending?: boolean
  /** False: a model without an entry is hidden unless its key is among `followCatalogKeys`. */
  readonly fallback?: boolean
  readonly followCatalogKeys?: readonly string[]
}

export interface VisibilityMirror {
  /** The mirror's key is the provider id, a colon, the agent kind, a colon and the model id. */
  readonly overrides: Readonly<Record<string, boolean>>
  readonly strict: boolean
  readonly followCatalogKeys: readonly string[]
}

export interface ProviderPresentation {
  readonly name?: string
  readonly removed?: boolean
}

export interface DisableOverrideStore {
  read(): DisableOverrides
  setProviderDisabled(providerId: string, disabled: boolean): void
  setModelsDisabled(providerId: string, modelIds: readonly string[], disabled: boolean): void
  migrateLegacyNamespacedModelDisableOverrides(providerId: string, modelIds: readonly string[]): void
  clearProviderDisableOverrides(providerId: string): void
  /** Clears them; the answer puts them back and says whether that worked. */
  stageProviderDisableOverridesClear(providerId: string): () => boolean
}

export interface ProviderPresentationStore {
  read(providerId: string): ProviderPresentation
  setProviderPresentation(providerId: string, presentation: ProviderPresentation): Promise<void>
  /** Keeps a provider in the list after its login was refused, unless the user has removed it. */
  retainInvalidatedProviderPresentation(providerId: string): Promise<void>
}

/** Which providers exist, what each offers to which agent, and how it is reached. */
export interface ModelCatalogStore {
  /** Never changed, only replaced. */
  getActiveCatalog(): ModelCatalog
  /** Rises with every catalog that is put in force. */
  getActiveCatalogRevision(): number
  /** Called after the new catalog is in force; the answer ends it. */
  onChanged(listener: (catalog: ModelCatalog) => void): () => void
  /** Puts a catalog document below the other layers. False when it is the one in force already. */
  installActiveCatalog(base: ModelCatalog, options?: { readonly force?: boolean }): boolean
  /** All providers of the active owner, in their order. */
  setUserProviders(configs: readonly CustomProviderConfig[]): void
  /** What the login of a provider offers to an agent; an empty list returns to what ships. */
  setDiscoveredModels(
    providerId: string,
    agent: AgentKind,
    models: readonly DiscoveredModel[],
    options?: DiscoveryOptions,
  ): void
  setDiscoveredCodexModels(models: readonly DiscoveredModel[], options: DiscoveryOptions): void
  /** Null returns to what ships; an empty list means that the account has none. */
  setDiscoveredMediaModels(
    providerId: string,
    kind: 'imageModels' | 'videoModels',
    models: readonly CatalogModel[] | null,
  ): void
  getCatalogModelContextWindow(
    providerId: string,
    agent: AgentKind,
    modelId: string,
    prefix?: string,
  ): number | undefined
  /** Entries of registry, user or local overrides that were passed over in the last merge. */
  modelWarnings(): readonly ModelPlaneWarning[]
  /** True when it changed anything. */
  setModelVisibilityMirror(overrides: Readonly<Record<string, unknown>>, options?: VisibilityMirrorOptions): boolean
  /** Throws the `IpcError` MODEL_VISIBILITY_NOT_READY before the first mirror, or answers an empty one when lenient. */
  getModelVisibilityMirrorSnapshot(lenient?: boolean): VisibilityMirror
  /** Resolves once there is a mirror; rejects with the signal. */
  whenModelVisibilityReady(signal?: AbortSignal): Promise<void>
  readonly disableOverrides: DisableOverrideStore
  readonly presentations: ProviderPresentationStore
  /** Reads the local overrides again and fetches the catalog, when an address is configured. Never rejects. */
  refresh(): Promise<void>
  dispose(): void
}
