import { isRecord } from '../records'
import type { VoicePreferences } from './preferences'
import type { VoiceFailure } from './recognition'

/** Who can turn speech into text. The first one comes with an account, the last two are servers that the user names. */
export const VOICE_SERVICES = [
  'marnu',
  'elevenlabs',
  'openai',
  'qwen',
  'qwen-intl',
  'volcengine',
  'litellm',
  'custom-realtime-asr',
] as const
export type VoiceService = (typeof VOICE_SERVICES)[number]

export const NAMED_SERVERS = ['litellm', 'custom-realtime-asr'] as const satisfies readonly VoiceService[]
export type NamedServer = (typeof NAMED_SERVERS)[number]
export const isNamedServer = (service: VoiceService): service is NamedServer =>
  NAMED_SERVERS.some((named) => named === service)

/** Whose realtime transcription a server speaks. */
export const ASR_PROTOCOLS = ['openai-realtime', 'qwen-realtime'] as const
export type AsrProtocolName = (typeof ASR_PROTOCOLS)[number]

/** A server that the user names. */
export interface CustomAsr {
  /** OpenAI's, unless it is named. */
  readonly protocol?: AsrProtocolName
  readonly websocketUrl: string
  readonly model: string
}

/** Who is to listen. Without a key the stored one counts, if it was entered for the same address. */
export interface VoiceServiceChoice {
  readonly service: VoiceService
  readonly apiKey?: string
  /** Where a server is that the user names. Without it the stored one counts. */
  readonly customAsr?: CustomAsr
}

/** What pages know of the settings. No key is among them. */
export interface VoiceInputSettings extends VoicePreferences {
  /** Who listens. */
  readonly service: VoiceService | null
  /** Who listens in its place when it can't, in this order. */
  readonly standIns: readonly VoiceService[]
  readonly servers: Readonly<Partial<Record<NamedServer, CustomAsr>>>
  /** Those for which a key is there already. */
  readonly withKey: readonly VoiceService[]
  /** Why some didn't listen when they were last asked, until they do. */
  readonly refusals: Readonly<Partial<Record<VoiceService, VoiceFailure>>>
  /** Those that can be chosen. */
  readonly offered: readonly VoiceService[]
}

/** Who is asked, one after the other: each once, and whoever was chosen first. */
export const resolveProviderChain = (
  head: VoiceService | null,
  standIns: readonly VoiceService[],
): readonly VoiceService[] => (head ? [...new Set([head, ...standIns])] : [])

export type VoiceConnectionTest = { readonly ok: true } | { readonly ok: false; readonly failure: VoiceFailure }

const MAX_ADDRESS_LENGTH = 2048
const MAX_MODEL_LENGTH = 200
/** They choose a route; whatever else a service may take in its address could be a key. */
const ALLOWED_CUSTOM_ASR_QUERY_KEYS: ReadonlySet<string> = new Set(['model', 'intent', 'deployment', 'api-version'])

/** What is wrong with the address of a server of the user's own, or nothing. */
export function validateVoiceInputCustomAsrWebsocketUrl(address: string): string | undefined {
  const text = address.trim()
  if (!text || text.length > MAX_ADDRESS_LENGTH) {
    return `customAsr.websocketUrl is required and must be at most ${MAX_ADDRESS_LENGTH} characters`
  }
  const url = URL.canParse(text) ? new URL(text) : undefined
  if (!url) return 'customAsr.websocketUrl must be a valid URL'
  if (url.protocol !== 'wss:' && !(url.protocol === 'ws:' && isLoopback(url.hostname))) {
    return 'customAsr.websocketUrl must use wss, or ws on a loopback host'
  }
  if (url.username || url.password) return 'customAsr.websocketUrl must not contain credentials'
  const names: string[] = []
  url.searchParams.forEach((_, name) => void names.push(name.toLowerCase()))
  if (!names.every((name) => ALLOWED_CUSTOM_ASR_QUERY_KEYS.has(name))) {
    return 'customAsr.websocketUrl contains unsupported query parameters; only documented routing parameters are allowed'
  }
  return text.includes('#') ? 'customAsr.websocketUrl must not contain a fragment' : undefined
}

type Validated = { readonly ok: true; readonly value: CustomAsr } | { readonly ok: false; readonly error: string }

export function validateVoiceInputCustomAsrConfig(value: unknown): Validated {
  if (!isRecord(value)) return { ok: false, error: 'customAsr must be an object' }
  const { protocol: wanted = ASR_PROTOCOLS[0] } = value
  const protocol = ASR_PROTOCOLS.find((known) => known === wanted)
  if (!protocol) return { ok: false, error: `customAsr.protocol must be ${ASR_PROTOCOLS.join(' or ')}` }
  const websocketUrl = typeof value.websocketUrl === 'string' ? value.websocketUrl.trim() : ''
  const error = validateVoiceInputCustomAsrWebsocketUrl(websocketUrl)
  if (error) return { ok: false, error }
  const model = typeof value.model === 'string' ? value.model.trim() : ''
  if (!model || model.length > MAX_MODEL_LENGTH || /\p{Cc}/u.test(model)) {
    return { ok: false, error: `customAsr.model is required and must be at most ${MAX_MODEL_LENGTH} characters` }
  }
  return { ok: true, value: { protocol, websocketUrl, model } }
}

/** The parser has written the host in its one form already. */
const isLoopback = (host: string) => host === 'localhost' || host === '[::1]' || /^127(?:\.\d{1,3}){3}$/.test(host)

/** Where a LiteLLM proxy takes speech, by the address that its users know. What is no address stays as it is. */
export function liteLlmRealtimeUrl(base: string): string {
  if (!URL.canParse(base)) return base
  const url = new URL(base)
  const steps = url.pathname.split('/').filter(Boolean)
  url.protocol = url.protocol.replace('http', 'ws')
  if (steps.at(-1) === 'realtime') return url.href
  url.pathname = [...(steps.at(-1) === 'v1' ? steps.slice(0, -1) : steps), 'v1', 'realtime'].join('/')
  url.search = 'intent=transcription'
  return url.href
}
