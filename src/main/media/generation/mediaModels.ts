import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import { encodeMediaPreference } from '@marnu/maker-shared/mediaPreferences'
import { type CatalogModel, type CatalogProvider, GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { recordOf } from '@marnu/maker-shared/records'
import { parseProviderUrl, withoutTrailingSlashes } from '@marnu/model-providers/addresses'
import { type DisableOverrides, isModelDisabled, isProviderDisabled } from '@marnu/model-providers/disableOverrides'
import { DEFAULT_WIRE_PROTOCOL } from '@marnu/model-providers/wireProtocols'
import type { MediaModel } from './types'

/** The `id` of the source of all that the user's own keys and logins open. */
export const OWN_ACCESS = 'own-access'

/** How a model's service is spoken to. */
export type MediaProtocol = 'openai-images' | 'codex-images' | 'xai-images' | 'gemini-images' | 'xai-videos'

/** A model of the user's own providers. */
export interface OwnMediaModel extends MediaModel {
  readonly protocol: MediaProtocol
  /** Without a slash at its end. */
  readonly baseUrl: string
  /** Whose key opens it: a provider of the user has one for each agent. */
  readonly agent: AgentKind
}

/** What a service does with a wish beside the prompt. */
const OPTIONS: Readonly<Record<MediaProtocol, string>> = {
  'openai-images': 'size (as 1536x1024), aspect_ratio, quality (low, medium, high)',
  'codex-images': 'size (as 1536x1024), aspect_ratio, quality (low, medium, high)',
  'xai-images': 'aspect_ratio, resolution (1k, 2k)',
  'gemini-images': 'aspect_ratio, resolution (1K, 2K, 4K)',
  'xai-videos': 'aspect_ratio, resolution (480p, 720p), duration_seconds',
}

interface MediaService {
  readonly baseUrl: string
  readonly image: MediaProtocol
  readonly video?: MediaProtocol
}

/** By the host at which agents reach the service. */
const SERVICES: Readonly<Record<string, MediaService>> = {
  'chatgpt.com': { baseUrl: 'https://chatgpt.com/backend-api/codex', image: 'codex-images' },
  'api.openai.com': { baseUrl: 'https://api.openai.com/v1', image: 'openai-images' },
  'api.x.ai': { baseUrl: 'https://api.x.ai/v1', image: 'xai-images', video: 'xai-videos' },
  'generativelanguage.googleapis.com': {
    baseUrl: 'https://generativelanguage.googleapis.com/v1beta',
    image: 'gemini-images',
  },
}

/** A key opens the models there that a login opens here. */
const SAME_MODELS: Readonly<Record<string, string>> = { 'api.openai.com': 'chatgpt.com' }

const KINDS = [
  { kind: 'image', list: 'imageModels', mode: 'image_generation' },
  { kind: 'video', list: 'videoModels', mode: 'video_generation' },
] as const
type Kind = (typeof KINDS)[number]

/** What Codex asks for where the user has said only that the provider makes pictures. */
const USUAL_IMAGE_MODEL: CatalogModel = { id: 'gpt-image-2', name: 'GPT Image 2', efforts: [] }

/** The models that make pictures or films, of the providers that are connected and in their order. */
export function mediaModelsOf(
  all: readonly CatalogProvider[],
  isConnected: (providerId: string) => boolean,
  disabled: DisableOverrides,
): readonly OwnMediaModel[] {
  // The gateway's own models are asked for in ways of their own.
  const others = all.filter(({ id }) => id !== GATEWAY_PROVIDER_ID)
  const connected = others.filter(({ id }) => !isProviderDisabled(disabled, id) && isConnected(id))
  return connected.flatMap((provider) => {
    const place = placeOf(provider)
    if (!place) return []
    const { agent, service } = place
    return KINDS.flatMap((kind) => {
      const protocol = service[kind.kind]
      if (!protocol) return []
      const shipped = sameModels(place.host, all, kind)
      const models = ownModels(provider, kind, Object.hasOwn(SERVICES, place.host)) ?? shipped
      // Whoever names none gets the first. A service still lists what nobody would choose any more.
      const ranks = new Map(shipped.map(({ id }, rank) => [id, rank]))
      const rankOf = ({ id }: CatalogModel) => ranks.get(id) ?? ranks.size
      const offered = models
        .toSorted((a, b) => rankOf(a) - rankOf(b))
        .filter(
          ({ id, status }) =>
            status !== 'retired' && isSpoken(protocol, id) && !isModelDisabled(disabled, provider.id, id),
        )
      return offered.map(
        (model): OwnMediaModel => ({
          source: OWN_ACCESS,
          options: OPTIONS[protocol],
          id: encodeMediaPreference(provider.id, model.id),
          providerId: provider.id,
          modelId: model.id,
          supportsEdit: canEdit(protocol, model),
          kind: kind.kind,
          name: model.name,
          providerName: provider.name,
          protocol,
          baseUrl: service.baseUrl,
          agent,
        }),
      )
    })
  })
}

interface Place {
  /** Whose address and key it is. */
  readonly agent: AgentKind
  readonly host: string
  readonly service: MediaService
}

/** Codex's address is that of an OpenAI API more often than the others. */
const BY_ADDRESS: readonly AgentKind[] = ['codex', 'pi', 'claude-code']

export function placeOf({ routing }: CatalogProvider): Place | undefined {
  const agent = BY_ADDRESS.find((one) => routing[one] && !routing[one].disabled)
  const { upstream = '', wireProtocol = agent && DEFAULT_WIRE_PROTOCOL[agent] } = (agent && routing[agent]) ?? {}
  const host = parseProviderUrl(upstream)?.hostname
  if (!agent || !host) return undefined
  if (Object.hasOwn(SERVICES, host)) {
    const service = SERVICES[host]
    return service && { agent, host, service }
  }
  const address = withoutTrailingSlashes(upstream)
  // Anthropic's protocol has the version in its paths.
  const isBare = wireProtocol === 'anthropic-messages' && !/^v\d/.test(address.split('/').at(-1) ?? '')
  const baseUrl = isBare ? `${address}/v1` : address
  return { agent, host, service: { baseUrl, image: 'openai-images', video: 'xai-videos' } }
}

/**
 * Undefined where the provider says nothing of any. Many servers list models that make pictures only while they talk, so of
 * an unknown one the user has to say that it speaks OpenAI's protocol for pictures.
 */
function ownModels(
  provider: CatalogProvider,
  { list, mode, kind }: Kind,
  isKnown: boolean,
): readonly CatalogModel[] | undefined {
  const isSaid = kind === 'image' && provider.routing.codex?.supportsImageGeneration === true
  const listed = AGENT_KINDS.flatMap((agent) => provider.models[agent] ?? []).filter(
    (model) => model.mode === mode && (isKnown || isSaid || recordOf(model.userModelConfig).mode === mode),
  )
  const models = new Map([...(provider[list] ?? []), ...listed].map((model) => [model.id, model]))
  if (models.size) return [...models.values()]
  return isSaid ? [USUAL_IMAGE_MODEL] : undefined
}

/** Those that ship for the same service. */
function sameModels(host: string, providers: readonly CatalogProvider[], { list }: Kind): readonly CatalogModel[] {
  const hosts = [host, SAME_MODELS[host]]
  const isShipped = ({ id, source }: CatalogProvider) => source === 'builtin' && id !== GATEWAY_PROVIDER_ID
  const shipped = providers.find((one) => isShipped(one) && hosts.includes(placeOf(one)?.host))
  return shipped?.[list] ?? []
}

/** Google's list also has models that are asked in another way. */
const isSpoken = (protocol: MediaProtocol, id: string) => protocol !== 'gemini-images' || id.startsWith('gemini-')

function canEdit(protocol: MediaProtocol, { id, modalities }: CatalogModel): boolean {
  if (modalities) return modalities.input.includes('image')
  return protocol !== 'openai-images' || /gpt-image/.test(id)
}
