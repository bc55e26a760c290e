import { textOf } from '@marnu/maker-shared/records'
import { VOICE_SAMPLE_RATE } from '@marnu/maker-shared/voice/recognition'
import { elevenLabsLanguageCode } from './languageCodes'
import { type AsrFailure, type AsrProtocol, codeOf, toBase64 } from './types'

export const ELEVENLABS_ORIGIN = 'wss://api.elevenlabs.io'
const SCRIBE_REALTIME_MODEL = 'scribe_v2_realtime'
const SILENCE = new Uint8Array((VOICE_SAMPLE_RATE * 2) / 10)

/** For these the user has to do something. After all others the next line can go better. */
const REASONS: Readonly<Record<string, AsrFailure['reason']>> = {
  auth_error: 'key',
  quota_exceeded: 'quota',
  unaccepted_terms: 'refused',
  input_error: 'refused',
  chunk_size_exceeded: 'refused',
}

export function buildElevenLabsScribeRealtimeUrl(sourceLanguage: string): string {
  const language = elevenLabsLanguageCode(sourceLanguage)
  const query = new URLSearchParams({
    model_id: SCRIBE_REALTIME_MODEL,
    audio_format: `pcm_${VOICE_SAMPLE_RATE}`,
    // Only who ends the parts knows which sound a text belongs to, and so what to say again after a cut.
    commit_strategy: 'manual',
    include_timestamps: 'false',
    ...(language ? { language_code: language } : {}),
  })
  return `${ELEVENLABS_ORIGIN}/v1/speech-to-text/realtime?${query}`
}

export function elevenLabs(apiKey: string, sourceLanguage: string): AsrProtocol {
  const chunk = (pcm: Uint8Array, commit: boolean) => ({
    message_type: 'input_audio_chunk',
    audio_base_64: toBase64(pcm),
    commit,
    sample_rate: VOICE_SAMPLE_RATE,
  })
  return {
    url: buildElevenLabsScribeRealtimeUrl(sourceLanguage),
    headers: { 'xi-api-key': apiKey },
    sampleRate: VOICE_SAMPLE_RATE,
    append: (pcm) => chunk(pcm, false),
    // The order to end a part comes with sound, so some silence goes along.
    commit: () => chunk(SILENCE, true),
    read({ message_type: type, text, error }) {
      if (type === 'session_started') return { kind: 'ready' }
      if (type === 'partial_transcript') return { kind: 'sofar', text: textOf(text) ?? '' }
      if (type === 'committed_transcript') return { kind: 'final', text: textOf(text) ?? '' }
      const code = codeOf(type)
      if (error === undefined || !code) return undefined
      const reason = REASONS[code]
      return { kind: 'failure', failure: { reason: reason ?? 'refused', detail: code, isPassing: !reason } }
    },
  }
}
