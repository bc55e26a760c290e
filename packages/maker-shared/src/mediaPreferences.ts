// Which model makes pictures or films, as a text that names provider and model.

export const MEDIA_PREFERENCE_PREFIX = 'media:'

/** What a model is asked for. */
export type MediaCapability = 'image.generate' | 'image.edit' | 'video.generate' | 'video.image_to_video'

/** `pictures` are those that come with the wish. */
export function mediaCapabilityOf(kind: 'image' | 'video', pictures: readonly unknown[]): MediaCapability {
  if (kind === 'video') return pictures.length ? 'video.image_to_video' : 'video.generate'
  return pictures.length ? 'image.edit' : 'image.generate'
}

export interface MediaPreferenceModel {
  /** As `encodeMediaPreference` writes it. */
  readonly id: string
  readonly providerId: string
  readonly modelId: string
  readonly supportsEdit: boolean
}

export const encodeMediaPreference = (providerId: string, modelId: string): string =>
  `${MEDIA_PREFERENCE_PREFIX}${encodeURIComponent(providerId)}:${encodeURIComponent(modelId)}`

export function decodeMediaPreference(value: string): { readonly providerId: string; readonly modelId: string } | null {
  const [, provider, model] = /^([^:]+):(.+)$/s.exec(withoutPrefix(value) ?? '') ?? []
  if (!provider || !model) return null
  try {
    return { providerId: decodeURIComponent(provider), modelId: decodeURIComponent(model) }
  } catch {
    return null // a stray "%"
  }
}

const withoutPrefix = (value: string) =>
  value.startsWith(MEDIA_PREFERENCE_PREFIX) ? value.slice(MEDIA_PREFERENCE_PREFIX.length) : undefined

/** The model that a value means. A name alone is that of the gateway's model first, then of any other. */
export function resolveMediaPreferenceModel<M extends MediaPreferenceModel>(
  models: readonly M[],
  value: string | null | undefined,
): M | null {
  if (!value) return null
  const exact = models.find(({ id }) => id === value)
  if (exact || decodeMediaPreference(value)) return exact ?? null
  const ofGateway = models.filter(({ providerId }) => providerId === 'pelim')
  const named = value.includes('/') ? [] : ofGateway.filter(({ modelId }) => modelId.split('/').at(-1) === value)
  if (named.length === 1) return named[0] ?? null
  const isMeant = ({ modelId }: M) => modelId === value
  return ofGateway.find(isMeant) ?? models.find(isMeant) ?? null
}
