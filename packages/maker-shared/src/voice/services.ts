import { isRecord } from '../records'
import type { VoicePreferences } from './preferences'
import type { VoiceFailure } from './recognition'

/** Who can turn speech into text. The last one is a server of the user's own. */
export const VOICE_SERVICES = ['elevenlabs', 'openai', 'custom-realtime-asr'] as const
export type VoiceService = (typeof VOICE_SERVICES)[number]

/** A server that speaks OpenAI's realtime transcription. */
export interface CustomAsr {
  readonly websocketUrl: string
  readonly model: string
}

/** Who is to listen. Without a key the stored one counts, if it was entered for the same address. */
export interface VoiceServiceChoice {
  readonly service: VoiceService
  readonly apiKey?: string
  readonly customAsr?: CustomAsr
}

/** What pages know of the settings. No key is among them. */
export interface VoiceInputSettings extends VoicePreferences {
  readonly service: VoiceService | null
  readonly customAsr: CustomAsr | null
  /** Those for which a key is there already. */
  readonly withKey: readonly VoiceService[]
}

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
  const websocketUrl = typeof value.websocketUrl === 'string' ? value.websocketUrl.trim() : ''
  const error = validateVoiceInputCustomAsrWebsocketUrl(websocketUrl)
  if (error) return { ok: false, error }
  const model = typeof value.model === 'string' ? value.model.trim() : ''
  if (!model || model.length > MAX_MODEL_LENGTH || /\p{Cc}/u.test(model)) {
    return { ok: false, error: `customAsr.model is required and must be at most ${MAX_MODEL_LENGTH} characters` }
  }
  return { ok: true, value: { websocketUrl, model } }
}

/** The parser has written the host in its one form already. */
const isLoopback = (host: string) => host === 'localhost' || host === '[::1]' || /^127(?:\.\d{1,3}){3}$/.test(host)
