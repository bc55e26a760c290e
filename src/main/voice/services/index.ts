import {
  type CustomAsr,
  isNamedServer,
  type VoiceInputSettings,
  type VoiceService,
} from '@marnu/maker-shared/voice/services'
import { ELEVENLABS_ORIGIN, elevenLabs } from './elevenLabs'
import { OPENAI_ASR, openAiRealtime } from './openAi'
import { qwenIn, qwenRealtime } from './qwen'
import type { AsrProtocol } from './types'
import { VOLCENGINE_ORIGIN, volcengineSauc } from './volcengine'

interface Service {
  /** Keys belong to its origin. */
  readonly address: string
  /** For one line. */
  speak(key: string, language: string): AsrProtocol
}

const SPEAK = { 'openai-realtime': openAiRealtime, 'qwen-realtime': qwenRealtime }

const realtimeAt = (asr: CustomAsr): Service => ({
  address: asr.websocketUrl,
  speak: (key, language) => SPEAK[asr.protocol ?? 'openai-realtime'](asr, key, language),
})

const SERVICES: Readonly<Partial<Record<VoiceService, Service>>> = {
  elevenlabs: { address: ELEVENLABS_ORIGIN, speak: elevenLabs },
  openai: realtimeAt(OPENAI_ASR),
  qwen: realtimeAt(qwenIn('dashscope')),
  'qwen-intl': realtimeAt(qwenIn('dashscope-intl')),
  volcengine: { address: VOLCENGINE_ORIGIN, speak: volcengineSauc },
}

/** Where a service is, and how it is spoken with. Nothing for a server whose address isn't known, and for the account's. */
export function findService(service: VoiceService, servers: VoiceInputSettings['servers']): Service | undefined {
  const server = isNamedServer(service) ? servers[service] : undefined
  return server ? realtimeAt(server) : SERVICES[service]
}
