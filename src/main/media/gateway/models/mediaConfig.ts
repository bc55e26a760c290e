/**
 * Derives from provider records the models of one kind that can be picked, and the ids taken as
 * standard, draft and best. The providers are walked in the given order, the rules sort out what
 * is disabled or hidden, and the recommended defaults are then checked against what is left.
 * Nothing is kept between calls; the result rests on the records and the rules passed in.
 */
export type MediaConfigKind = 'image' | 'video' | 'embed'

export interface ConfigurableModel {
  readonly id: string
  readonly name: string
  readonly defaultEnabled?: boolean
}

interface MediaDefaults {
  readonly standard?: string
  readonly draft?: string
  readonly best?: string
}

/** What a provider has, and which of it it recommends for what. */
export interface MediaProviderRecord {
  readonly id: string
  readonly models: Readonly<Partial<Record<MediaConfigKind, readonly ConfigurableModel[]>>>
  readonly defaults?: Readonly<Partial<Record<MediaConfigKind, MediaDefaults>>>
}

export interface MediaConfigRules {
  readonly isDisabled: (providerId: string, modelId: string) => boolean
  readonly isShown: (providerId: string, model: ConfigurableModel) => boolean
  readonly includesProvider?: (providerId: string) => boolean
  readonly supportsEdit?: (providerId: string, modelId: string) => boolean
}

export interface MarnuMediaConfig {
  readonly models: readonly {
    readonly id: string
    readonly label: string
    readonly providerId: string
    readonly supportsEdit: boolean
  }[]
  readonly defaults: { readonly standard: string; readonly draft: string; readonly best: string } | null
}

/** Embeddings go one way only. */
const EMBED_DISPATCH_PROVIDER_ID = 'pelim'

/** The models of a kind, each once, and which of them is taken for what. */
export function deriveMarnuMediaConfig(
  providers: readonly MediaProviderRecord[],
  kind: MediaConfigKind,
  { isDisabled, isShown, includesProvider = () => true, supportsEdit = () => true }: MediaConfigRules,
): MarnuMediaConfig {
  const models = new Map<string, MarnuMediaConfig['models'][number]>()
  const walked = providers.filter(
    ({ id }) => includesProvider(id) && (kind !== 'embed' || id === EMBED_DISPATCH_PROVIDER_ID),
  )
  for (const { id: providerId, models: lists } of walked) {
    for (const model of lists[kind] ?? []) {
      const { id, name: label } = model
      // The first provider with an id keeps it. A model turned down at one provider doesn't take
      // the id, so a later provider can still bring it.
      if (models.has(id) || isDisabled(providerId, id) || !isShown(providerId, model)) continue
      models.set(id, { id, label, providerId, supportsEdit: supportsEdit(providerId, id) })
    }
  }
  const [first] = models.keys()
  if (first === undefined) return { models: [], defaults: null }
  // Comes from the first walked provider with defaults for the kind, even if none of its models
  // got through.
  const wanted = walked.find(({ defaults }) => defaults?.[kind])?.defaults?.[kind] ?? {}
  const known = (id: string | undefined) => (id !== undefined && models.has(id) ? id : undefined)
  // With models a and b, and x recommended as standard, b as draft and nothing as best, x is
  // unknown: standard is a, draft is b, and best falls back to standard, a.
  const standard = known(wanted.standard) ?? first
  const defaults = { standard, draft: known(wanted.draft) ?? standard, best: known(wanted.best) ?? standard }
  return { models: [...models.values()], defaults }
}
