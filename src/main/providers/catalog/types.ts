import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig } from '@marnu/maker-shared/channels/providers'
import type { CatalogModel, CatalogProvider, ModelCatalog } from '@marnu/maker-shared/modelCatalog'
import type { DisableOverrides } from '@marnu/model-providers/disableOverrides'
import type { MediaKind } from '@marnu/model-providers/mediaModels'
import type { DiscoveredModel, ModelPlaneWarning } from '@marnu/model-providers/merge'
import type { ProviderWithVisibility } from '@marnu/model-providers/modelVisibility'

/** "list" comes from a model list that knows less than what was found before; "account" is complete. */
interface DiscoveryOptions {
  readonly source: 'list' | 'account'
}

interface VisibilityMirrorOptions {
  /** The page hasn't read its storage yet; a mirror from before doesn't count any more. */
  readonly pending?: boolean
  /** False: a model without an entry is hidden unless its key is among `followCatalogKeys`. */
  readonly fallback?: boolean
  readonly followCatalogKeys?: readonly string[]
}

export interface ModelVisibilityStore {
  /** True when it changed anything. Keys are agent, provider id and model id, joined by ":". */
  setModelVisibilityMirror(overrides: unknown, options?: VisibilityMirrorOptions): boolean
  /** Fails as MODEL_VISIBILITY_NOT_READY before the first mirror, or answers an empty map when lenient. */
  getModelVisibilityMirrorSnapshot(
    providers: readonly ProviderWithVisibility[],
    lenient?: boolean,
  ): Record<string, boolean>
  /** Resolves once there is a mirror; rejects with the signal. */
  whenModelVisibilityReady(signal?: AbortSignal): Promise<void>
}

export interface DisableOverrideStore {
  /** Nothing is disabled while there is no owner. */
  read(): DisableOverrides
  setProviderDisabled(providerId: string, disabled: boolean): void
  setModelsDisabled(providerId: string, modelIds: readonly string[], disabled: boolean): void
  /** Moves entries that name a model without its namespace, where only one model can be meant. */
  migrateLegacyNamespacedModelDisableOverrides(providerId: string, modelIds: readonly string[]): void
  clearProviderDisableOverrides(providerId: string): void
  /** Clears them; the answer puts them back and says whether that worked. */
  stageProviderDisableOverridesClear(providerId: string): () => boolean
}

export interface ProviderPresentation {
  readonly name?: string
  readonly removed?: boolean
}

export interface ProviderPresentationStore {
  readProviderPresentation(providerId: string): ProviderPresentation
  setProviderPresentation(providerId: string, presentation: ProviderPresentation): Promise<void>
  /** Keeps a provider in the list after its login was refused, unless the user has removed it. */
  retainInvalidatedProviderPresentation(providerId: string): Promise<void>
}

/** Which providers exist, what each offers to which agent, and how it is reached. */
export interface ModelCatalogStore extends ModelVisibilityStore {
  /** Never changed, only replaced. */
  getActiveCatalog(): ModelCatalog
  /** Without what the user has switched off. */
  getSelectableCatalog(): ModelCatalog
  /** Several changes in one go are told once, after the new catalog is in force. The answer ends it. */
  onChanged(listener: (catalog: ModelCatalog) => void): () => void
  /** Puts a catalog document below the other layers. False when it is the one in force already. */
  installActiveCatalog(document: ModelCatalog, options?: { readonly force?: boolean }): boolean
  /** Those that come with the active owner's account. */
  setAccountProviders(providers: readonly CatalogProvider[]): void
  /** Those that others let the active owner use. */
  setSharedProviders(providers: readonly CatalogProvider[]): void
  /** All providers that the active owner has added, in their order, their headers included. */
  setUserProviders(configs: readonly CustomProviderConfig[]): void
  /** What the login of a provider offers to an agent; an empty list returns to what ships. */
  setDiscoveredModels(
    providerId: string,
    agent: AgentKind,
    models: readonly DiscoveredModel[],
    options?: DiscoveryOptions,
  ): void
  /** Null returns to what ships; an empty list means that the account has none. */
  setDiscoveredMediaModels(providerId: string, kind: MediaKind, models: readonly CatalogModel[] | null): void
  getCatalogModelContextWindow(
    providerId: string,
    agent: AgentKind,
    modelId: string,
    prefix?: string,
  ): number | undefined
  /** Entries that the last merge passed over. */
  modelWarnings(): readonly ModelPlaneWarning[]
  readonly disableOverrides: DisableOverrideStore
  readonly presentations: ProviderPresentationStore
  /** Reads the local documents again and fetches the catalog when an address is configured. Never rejects. */
  refresh(): Promise<void>
  dispose(): void
}
