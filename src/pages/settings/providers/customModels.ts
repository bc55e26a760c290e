/*
 * Reads and changes the models of a custom provider without touching the config that is passed in.
 * The same model can stand under several agents' runtimes, so every change goes through mapModels,
 * which rebuilds the list of each runtime. The settings that a form edits are a simplified view:
 * readMode and withMode translate between a mode and the stored mode with its modalities, and
 * withProtocol turns a protocol into a route with its address.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig, CustomProviderModel, CustomProviderRuntime } from '@marnu/maker-shared/channels'
import { parseProviderUrl } from '@marnu/model-providers/addresses'
import { DEFAULT_WIRE_PROTOCOL, providerBaseUrlForApi } from '@marnu/model-providers/wireProtocols'
import { endpointsOfAddress } from './providerAddresses'

/** "inherit": the model is what the provider or the registry says. One that edits also takes images. */
export const MODEL_MODES = [
  'inherit',
  'chat',
  'image_generation',
  'image_edit',
  'video_generation',
  'video_edit',
] as const
export type ModelMode = (typeof MODEL_MODES)[number]

/** "inherit": the model is spoken to as the others of the provider are. */
export const MODEL_PROTOCOLS = ['inherit', 'anthropic-messages', 'openai-responses', 'openai-chat'] as const
type ModelProtocol = (typeof MODEL_PROTOCOLS)[number]

export interface ModelSettings {
  readonly name: string
  readonly mode: ModelMode
  readonly protocol: ModelProtocol
  /** The provider doesn't list the model; one that it lists would come back with the next look at its list. */
  readonly isTyped: boolean
}

/**
 * The first runtime that has the model supplies its name, mode and protocol, while isTyped asks
 * all copies: a single one with discovered metadata makes it false. Undefined if no runtime has
 * the model.
 */
export function readModelSettings(config: CustomProviderConfig, modelId: string): ModelSettings | undefined {
  const found = Object.values(config.runtimes).flatMap(({ models }) => models.find(({ id }) => id === modelId) ?? [])
  const [model] = found
  return (
    model && {
      name: model.name,
      mode: readMode(model),
      protocol: MODEL_PROTOCOLS.find((protocol) => protocol === model.route?.wireProtocol) ?? 'inherit',
      isTyped: found.every(({ discoveredMetadata }) => !discoveredMetadata),
    }
  )
}

/**
 * Applies the settings to each copy of the model; isTyped is only for reading and changes nothing.
 */
export function changeModel(
  config: CustomProviderConfig,
  modelId: string,
  { name, mode, protocol }: ModelSettings,
): CustomProviderConfig {
  return mapModels(config, (agent, runtime) =>
    runtime.models.map((model) => {
      if (model.id !== modelId) return model
      // A blank name falls back to the id. An unchanged name keeps the model as it is, so
      // nameExplicit is set only when the name really differs.
      const given = name.trim() || model.id
      const named = given === model.name ? model : { ...model, name: given, nameExplicit: true }
      return withProtocol(withMode(named, mode), protocol, agent, runtime, config)
    }),
  )
}

/** What pi calls the protocols. */
const APIS = {
  'anthropic-messages': 'anthropic-messages',
  'openai-responses': 'openai-responses',
  'openai-chat': 'openai-completions',
} as const

function withProtocol(
  model: CustomProviderModel,
  protocol: ModelProtocol,
  agent: AgentKind,
  runtime: CustomProviderRuntime,
  { runtimes }: CustomProviderConfig,
): CustomProviderModel {
  // Without a change the model keeps its route, including the address in it, rather than getting a
  // newly derived one.
  const current = model.route?.wireProtocol ?? 'inherit'
  if (protocol === current) return model
  // What belongs to the old protocol goes first, so "inherit" is simply the model without it.
  const { route: _, api: _api, piApi: _pi, ...plain } = model
  if (protocol === 'inherit') return plain
  const api = APIS[protocol]
  // Where another agent speaks this protocol already, its address is the right one.
  const speaking = Object.entries(runtimes).find(
    ([other, { baseUrl, wireProtocol = DEFAULT_WIRE_PROTOCOL[other as AgentKind] }]) =>
      wireProtocol === protocol && parseProviderUrl(baseUrl)?.origin === parseProviderUrl(runtime.baseUrl)?.origin,
  )
  // Failing an agent that speaks the protocol at the same origin, the address is derived from the
  // runtime's own; if that yields nothing for this protocol, the runtime's address is used as it
  // stands.
  const baseUrl = speaking?.[1].baseUrl ?? endpointsOfAddress(runtime.baseUrl)[protocol] ?? runtime.baseUrl
  const route = { baseUrl: providerBaseUrlForApi(baseUrl, api), wireProtocol: protocol }
  return { ...plain, api, ...(agent === 'pi' ? { piApi: api } : {}), route }
}

/** Ids in a text, one a line or between commas. A known model only takes the mode. */
export function addModelIds(config: CustomProviderConfig, text: string, mode: ModelMode): CustomProviderConfig {
  // An empty part becomes an empty list, which flatMap drops, and the set removes repeats: "b, a,
  // b ," gives b and a.
  const ids = new Set(text.split(/[,\n]/).flatMap((part) => part.trim() || []))
  return mapModels(config, (_agent, { models }) => {
    // Rows without an id are dropped here, whatever text was given.
    const kept = models.filter(({ id }) => id).map((model) => (ids.has(model.id) ? withMode(model, mode) : model))
    const added = [...ids]
      .filter((id) => !kept.some((model) => model.id === id))
      .map((id) => withMode({ id, name: id }, mode))
    return [...kept, ...added]
  })
}

/**
 * An unknown or absent mode reads as "inherit". Images among the input turn generation into
 * editing; "chat" stays "chat" with them.
 */
function readMode({ mode, modalities }: CustomProviderModel): ModelMode {
  const known = MODEL_MODES.find((one) => one === mode) ?? 'inherit'
  if (!modalities?.input.includes('image')) return known
  return known === 'image_generation' ? 'image_edit' : known === 'video_generation' ? 'video_edit' : known
}

function withMode(model: CustomProviderModel, mode: ModelMode): CustomProviderModel {
  // Comparing what is read, not what is stored, keeps modalities that already mean this mode, with
  // whatever else they list.
  if (mode === readMode(model)) return model
  const { mode: _, modalities: _modalities, ...plain } = model
  if (mode === 'inherit') return plain
  if (mode === 'chat') return { ...plain, mode }
  // "video_edit", for example, is stored as "video_generation" with text and image as input and
  // video as output.
  const output = mode.startsWith('image') ? 'image' : 'video'
  const input = mode.endsWith('edit') ? ['text', 'image'] : ['text']
  return { ...plain, mode: `${output}_generation`, modalities: { input, output: [output] } }
}

/**
 * Takes the model from every runtime; a runtime whose list becomes empty stays.
 */
export const removeModel = (config: CustomProviderConfig, modelId: string): CustomProviderConfig =>
  mapModels(config, (_agent, { models }) => models.filter(({ id }) => id !== modelId))

/**
 * Copies the config and each runtime with a new list of models; the other fields are carried over.
 */
function mapModels(
  config: CustomProviderConfig,
  change: (agent: AgentKind, runtime: CustomProviderRuntime) => readonly CustomProviderModel[],
): CustomProviderConfig {
  const runtimes = Object.entries(config.runtimes).map(([agent, runtime]) => [
    agent,
    { ...runtime, models: change(agent as AgentKind, runtime) },
  ])
  return { ...config, runtimes: Object.fromEntries(runtimes) }
}
