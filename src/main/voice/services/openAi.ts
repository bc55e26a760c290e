/*
 * Builds the messages of OpenAI's realtime transcription and turns what the server sends into
 * news, or into undefined where nothing is to be done. The protocol object keeps no state between
 * calls: parts are told apart by the id that the server gives them. Errors of the whole line and
 * of a single part both end in `readError`, which the protocol for Qwen uses as well.
 */
import { type JsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import type { CustomAsr } from '@marnu/maker-shared/voice/services'
import { openAiLanguageCode } from './languageCodes'
import { type AsrFailure, type AsrNews, type AsrProtocol, codeOf, toBase64 } from './types'

const SAMPLE_RATE = 24_000
/** Writes while one speaks; others wait for the end of a part. */
export const OPENAI_ASR: CustomAsr = {
  websocketUrl: 'wss://api.openai.com/v1/realtime?intent=transcription',
  model: 'gpt-live-transcribe',
}
/** The other one takes no files. */
export const OPENAI_FILE_MODEL = 'gpt-4o-transcribe'

/** Where files go beside a realtime line. Undefined where the address doesn't tell. */
export function fileAddressOf(websocketUrl: string): string | undefined {
  const { protocol, host, pathname } = new URL(websocketUrl)
  const isKnown = pathname.endsWith('/realtime')
  // Only the first `ws` is replaced, so `wss:` becomes `https:` and `ws:` becomes `http:`. A path
  // of `/v1/realtime` leaves `/v1`, and the query is dropped.
  return isKnown ? `${protocol.replace('ws', 'http')}//${host}${pathname.slice(0, -'/realtime'.length)}` : undefined
}

const REASONS: Readonly<Record<string, AsrFailure['reason']>> = {
  invalid_api_key: 'key',
  invalid_authentication: 'key',
  insufficient_quota: 'quota',
}
const PASSING: ReadonlySet<string> = new Set(['session_expired', 'server_error', 'rate_limit_exceeded'])
export const ABOUT_A_PART = 'conversation.item.input_audio_transcription.'

export function buildSessionUpdateMessage(model: string, sourceLanguage: string): JsonRecord {
  const language = openAiLanguageCode(sourceLanguage)
  const transcription = { model, ...(language ? { language } : {}) }
  // Null switches off the server's own detection of turns, so it is our `commit` that ends a part.
  const input = { format: { type: 'audio/pcm', rate: SAMPLE_RATE }, transcription, turn_detection: null }
  return { type: 'session.update', session: { type: 'transcription', audio: { input } } }
}

/** OpenAI's realtime transcription, which many other servers speak, too. */
export function openAiRealtime({ websocketUrl, model }: CustomAsr, apiKey: string, language: string): AsrProtocol {
  return {
    url: websocketUrl,
    headers: apiKey ? { authorization: `Bearer ${apiKey}` } : {},
    sampleRate: SAMPLE_RATE,
    greeting: buildSessionUpdateMessage(model, language),
    append: (pcm) => ({ type: 'input_audio_buffer.append', audio: toBase64(pcm) }),
    commit: () => ({ type: 'input_audio_buffer.commit' }),
    read(message) {
      const type = textOf(message.type) ?? ''
      if (type === 'error') return readError(recordOf(message.error))
      if (type === 'session.updated' || type === 'transcription_session.updated') return { kind: 'ready' }
      // Errors and readiness concern the whole line and are read before this. What follows belongs
      // to a part and is dropped if it doesn't say to which.
      const partId = textOf(message.item_id)
      if (!partId) return undefined
      if (type === 'input_audio_buffer.committed') return { kind: 'named', partId }
      if (!type.startsWith(ABOUT_A_PART)) return undefined
      const text = (value: unknown) => (typeof value === 'string' ? value : '')
      switch (type.slice(ABOUT_A_PART.length)) {
        case 'delta':
          return { kind: 'more', text: text(message.delta), partId }
        case 'completed':
          return { kind: 'final', text: text(message.transcript), partId }
        case 'failed':
          // The code is replaced on purpose of the lookup in `readError`: `server_error` is in
          // `PASSING` and not in `REASONS`, so a failed part counts as passing whatever code came
          // with it.
          return readError({ ...recordOf(message.error), code: 'server_error' })
        default:
          return undefined
      }
    },
  }
}

export function readError({ type, code }: JsonRecord): AsrNews {
  const detail = codeOf(code) ?? codeOf(type)
  // There was nothing to end: the server had ended the part itself.
  if (detail === 'input_audio_buffer_commit_empty') return { kind: 'final', text: '' }
  const reason = REASONS[detail ?? '']
  // A known reason rules out the other two marks. `invalid_api_key` gives `key`, neither passing
  // nor harmless; `rate_limit_exceeded` gives `refused` and passing; a code in neither table gives
  // `refused` and harmless.
  const isPassing = !reason && PASSING.has(detail ?? '')
  return {
    kind: 'failure',
    failure: { reason: reason ?? 'refused', ...(detail ? { detail } : {}), isPassing },
    // Most errors are about one message, and the session goes on.
    isHarmless: !reason && !isPassing,
  }
}
