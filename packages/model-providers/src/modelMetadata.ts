/*
 * Combines what is known of a model from several sources, where a later source wins field by
 * field. Metadata is first reduced to a fixed set of fields, then merged with older metadata or
 * laid over a catalog model, after which windows and efforts are made to agree again. Discovery
 * uses the same merge to update the user's list of models, and the user's own settings are brought
 * into the same form. Inputs are not changed; each step returns new objects or the one it was
 * given.
 */
import type { CatalogModel, ModelCost, ModelMetadata, UserModelConfig } from '@marnu/maker-shared/modelCatalog'

const METADATA_FIELDS = [
  'name',
  'group',
  'description',
  'sortOrder',
  'contextWindow',
  'contextWindowMax',
  'maxOutputTokens',
  'efforts',
  'defaultEffort',
  'supportsFastMode',
  'supportsImageInput',
  'modalities',
  'mode',
  'reasoningRequired',
  'contextWindowInherited',
] as const satisfies readonly (keyof ModelMetadata)[]

/** What a model or a discovery says of itself, and nothing else. */
export function pickModelMetadata(source: ModelMetadata & { readonly maxOutput?: number }): ModelMetadata {
  const picked = Object.fromEntries(
    METADATA_FIELDS.flatMap((field) => (source[field] === undefined ? [] : [[field, source[field]]])),
  ) as ModelMetadata
  // Catalog models call this limit maxOutput. It is used just when maxOutputTokens is absent.
  if (picked.maxOutputTokens !== undefined || source.maxOutput === undefined) return picked
  return { ...picked, maxOutputTokens: source.maxOutput }
}

/** The later one wins field by field. */
export function mergeModelMetadata(earlier: ModelMetadata | undefined, later: ModelMetadata): ModelMetadata {
  const { contextWindowInherited, ...kept } = earlier ?? {}
  // The mark belongs to the window and must come from the same side. If an inherited 200000 is
  // followed by 400000 without a mark, the result is not inherited; if the later side has no
  // window, the old mark stays.
  const inherited = later.contextWindow === undefined ? contextWindowInherited : later.contextWindowInherited
  const { contextWindowInherited: _, ...news } = later
  return withoutUselessMaximum({ ...kept, ...news, ...(inherited ? { contextWindowInherited: true } : {}) })
}

/** Lays what is known over the model and keeps its windows and efforts consistent. */
export function applyModelMetadata(model: CatalogModel, metadata: ModelMetadata): CatalogModel {
  // The two fields taken out here go by other names in a catalog model, the mark even with its
  // sense reversed, so they must not be spread into it.
  const { maxOutputTokens, contextWindowInherited, ...fields } = pickModelMetadata(metadata)
  return consistentModel({
    ...model,
    ...fields,
    ...(maxOutputTokens === undefined ? {} : { maxOutput: maxOutputTokens }),
    ...(fields.contextWindow === undefined ? {} : { contextWindowVerified: !contextWindowInherited }),
  })
}

export function consistentModel(model: CatalogModel): CatalogModel {
  const { defaultEffort = null } = model
  // This has to run after the overlay: new efforts may arrive without a new default, and the old
  // one may not be among them. It then becomes null.
  const offered = defaultEffort !== null && model.efforts.includes(defaultEffort)
  return withoutUselessMaximum({ ...model, defaultEffort: offered ? defaultEffort : null })
}

function withoutUselessMaximum<T extends { readonly contextWindow?: number; readonly contextWindowMax?: number }>(
  model: T,
): T {
  const { contextWindow, contextWindowMax, ...rest } = model
  // A maximum equal to the window is kept. One of 64000 beside a window of 128000 is removed, and
  // the window stays.
  if (contextWindow === undefined || contextWindowMax === undefined || contextWindowMax >= contextWindow) return model
  return { ...rest, contextWindow } as unknown as T
}

/** A model of a provider that the user added, as far as discovery touches it. */
export interface RuntimeModel {
  readonly id: string
  readonly name: string
  readonly discoveredMetadata?: ModelMetadata
  readonly discoveredCost?: ModelCost
  readonly nameExplicit?: boolean
  readonly defaultEnabled?: boolean
}

export type DiscoveredRuntimeModel = ModelMetadata & {
  readonly id?: string
  readonly discoveredMetadata?: ModelMetadata
  readonly discoveredCost?: ModelCost
}

/** New models come first, in the order of discovery. A name that the user gave stays. */
export function mergeDiscoveredRuntimeModels<T extends RuntimeModel>(
  models: readonly T[],
  discovered: readonly DiscoveredRuntimeModel[],
  newOnesDisabled = false,
): (T | RuntimeModel)[] {
  // Updated models are put back under their id, and the final step reads them in the order of the
  // user's list. Models that discovery did not find thus stay as they were.
  const known = new Map<string, T | RuntimeModel>(models.map((model) => [model.id, model]))
  const seen = new Set<string>()
  const added: RuntimeModel[] = []
  for (const found of discovered) {
    const { id, name, discoveredCost } = found
    // Of several finds with the same id, the first one that has a name counts.
    if (!id || !name || seen.has(id)) continue
    seen.add(id)
    const existing = known.get(id)
    const news = {
      discoveredMetadata: mergeModelMetadata(
        existing?.discoveredMetadata,
        pickModelMetadata(found.discoveredMetadata ?? found),
      ),
      ...(discoveredCost ? { discoveredCost } : {}),
    }
    if (existing) {
      // The old price is taken out, so one that discovery no longer reports does not linger.
      const { discoveredCost: _, ...kept } = existing
      // A model without discovered metadata was not touched by discovery before, so its name
      // counts as the user's.
      known.set(id, { ...kept, ...news, ...(existing.discoveredMetadata ? {} : { nameExplicit: true }) })
    } else {
      added.push({ id, name, ...news, ...(newOnesDisabled ? { defaultEnabled: false } : {}) })
    }
  }
  return [...added, ...models.map((model) => known.get(model.id) ?? model)]
}

/** What the user has set for a model, in the form of metadata. */
export function runtimeUserModelMetadata(config: UserModelConfig & ModelMetadata): ModelMetadata {
  // The name is taken out here because it may stem from discovery. It is put back if nothing was
  // discovered or if it is marked as explicit.
  const { name: _, ...metadata } = pickModelMetadata(config)
  const { reasoning, reasoningEfforts, reasoningDefaultEffort } = config
  // An empty list is truthy, so switching reasoning off overrides known efforts with none, while
  // an undefined list leaves them alone.
  const efforts = reasoning === false ? [] : reasoningEfforts
  return {
    ...metadata,
    ...(config.name !== undefined && (!config.discoveredMetadata || config.nameExplicit) ? { name: config.name } : {}),
    ...(efforts ? { efforts } : {}),
    ...(reasoningDefaultEffort ? { defaultEffort: reasoningDefaultEffort } : {}),
  }
}
