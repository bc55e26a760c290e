/*
 * Speaks Qwen's realtime transcription, which shares the prefix of its part messages and the
 * reading of errors with OpenAI's. Since the service divides the sound itself, `commit` finishes
 * the whole session instead of one part. The text still in flux is kept in `open` from one `read`
 * to the next, so each line needs a protocol object of its own.
 */
import { randomUUID } from 'node:crypto'
import { type JsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { VOICE_SAMPLE_RATE } from '@marnu/maker-shared/voice/recognition'
import type { CustomAsr } from '@marnu/maker-shared/voice/services'
import { openAiLanguageCode } from './languageCodes'
import { ABOUT_A_PART, readError } from './openAi'
import { type AsrProtocol, toBase64 } from './types'

const QWEN_SERVER_VAD_THRESHOLD = 0
const QWEN_SERVER_VAD_SILENCE_DURATION_MS = 400

/** The same service in two regions, which know nothing of each other's keys. */
export const qwenIn = (host: 'dashscope' | 'dashscope-intl'): CustomAsr => ({
  protocol: 'qwen-realtime',
  websocketUrl: `wss://${host}.aliyuncs.com/api-ws/v1/realtime`,
  model: 'qwen3-asr-flash-realtime',
})

/** Qwen's realtime transcription. The service itself divides what it hears, and tells all of it when the session ends. */
export function qwenRealtime({ websocketUrl, model }: CustomAsr, apiKey: string, language: string): AsrProtocol {
  const url = new URL(websocketUrl)
  // A model that the address already names wins over the one in the settings.
  if (!url.searchParams.has('model')) url.searchParams.set('model', model)
  const code = openAiLanguageCode(language)
  const message = (type: string, more: JsonRecord = {}) => ({ event_id: `event_${randomUUID()}`, type, ...more })
  /** What it may still change. */
  let open = ''
  return {
    url: url.href,
    headers: apiKey ? { authorization: `Bearer ${apiKey}` } : {},
    sampleRate: VOICE_SAMPLE_RATE,
    hasOnePart: true,
    greeting: message('session.update', {
      session: {
        modalities: ['text'],
        input_audio_format: 'pcm',
        sample_rate: VOICE_SAMPLE_RATE,
        input_audio_transcription: code ? { language: code } : {},
        turn_detection: {
          type: 'server_vad',
          threshold: QWEN_SERVER_VAD_THRESHOLD,
          silence_duration_ms: QWEN_SERVER_VAD_SILENCE_DURATION_MS,
        },
      },
    }),
    append: (pcm) => message('input_audio_buffer.append', { audio: toBase64(pcm) }),
    commit: () => message('session.finish'),
    read({ type, text, stash, transcript, error }) {
      switch (type) {
        case 'session.updated':
          return { kind: 'ready' }
        case 'session.finished':
          // Whatever was heard after the last completed sentence is still in `open` and would be
          // lost without this. After a completed sentence it is empty.
          return { kind: 'final', text: open }
        case `${ABOUT_A_PART}text`:
          // Each message replaces the open text and adds nothing to the earlier one: `text` of
          // `hel` and `stash` of `lo` give `hello`.
          open = (textOf(text) ?? '') + (textOf(stash) ?? '')
          return { kind: 'sofar', text: open }
        case `${ABOUT_A_PART}completed`:
          // The settled text is told right here. Left in `open`, the same sentence would come a
          // second time with `session.finished`.
          open = ''
          return { kind: 'settled', text: textOf(transcript) ?? '' }
        case `${ABOUT_A_PART}failed`:
          return readError({ ...recordOf(error), code: 'server_error' })
        case 'error':
          return readError(recordOf(error))
        default:
          return undefined
      }
    },
  }
}
