import type { CustomAsr, VoiceService } from '@marnu/maker-shared/voice/services'
import { ELEVENLABS_ORIGIN, elevenLabs } from './elevenLabs'
import { OPENAI_ASR, openAiRealtime } from './openAi'
import type { AsrProtocol } from './types'

export { openLine } from './line'
export { VoiceFailureError } from './types'

export interface ServiceToAsk {
  readonly service: VoiceService
  readonly customAsr: CustomAsr | null
}

interface Service {
  readonly address: string
  speak(key: string, language: string): AsrProtocol
}

const SERVICES: Readonly<Record<VoiceService, (customAsr: CustomAsr | null) => Service | undefined>> = {
  elevenlabs: () => ({ address: ELEVENLABS_ORIGIN, speak: elevenLabs }),
  openai: () => realtimeAt(OPENAI_ASR),
  // A server of the user's own is nowhere until its address is known.
  'custom-realtime-asr': (customAsr) => (customAsr ? realtimeAt(customAsr) : undefined),
}

const realtimeAt = (asr: CustomAsr): Service => ({
  address: asr.websocketUrl,
  speak: (key, language) => openAiRealtime(asr, key, language),
})

/** Where a service is, and how it is spoken with. */
export const findService = ({ service, customAsr }: ServiceToAsk): Service | undefined => SERVICES[service](customAsr)
