import { isRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { readBoundedText } from '../foundation/boundedText'
import { errorText } from '../foundation/errorCode'
import { timeLimit } from '../foundation/timeLimit'
import type { Logger } from '../foundation/types'
import { openAiLanguageCode } from './services/languageCodes'

/** A service that takes whole files, as OpenAI's does. */
export interface FileTranscriber {
  /** Of its API, such as "https://api.openai.com/v1". */
  readonly baseUrl: string
  /** Empty where it wants none. */
  readonly apiKey: string
  readonly model: string
}

export interface TranscriptionOptions {
  readonly fetch: typeof globalThis.fetch
  /** Undefined where nobody takes files. */
  readonly transcriber: () => FileTranscriber | undefined
  /** Where phones leave their recordings. */
  readonly recordings: {
    /** Null: it is longer than this. The secret belongs to one that is sealed. */
    download(key: string, maxBytes: number, secret?: string): Promise<Uint8Array | null>
    remove(key: string): Promise<void>
  }
  readonly log: Pick<Logger, 'warn'>
}

interface RemoteRecording {
  readonly ossKey: string
  readonly secret?: string | undefined
  readonly mimeType?: string | undefined
  readonly fileName?: string | undefined
  readonly sourceLanguage?: string | undefined
}

export interface FileTranscription {
  readonly text: string
  readonly provider: 'litellm-batch'
  readonly model: string
  readonly audioBytes: number
}

const MAX_VOICE_AUDIO_BYTES = 25 * 1024 * 1024
const MAX_ANSWER_BYTES = 1024 * 1024
const TIMEOUT_MS = 120_000

/** Turns what was recorded on a linked phone into text. The recording is removed from where it lay, understood or not. */
export function createRemoteTranscription({ fetch, transcriber, recordings, log }: TranscriptionOptions) {
  async function transcribe(audio: Uint8Array, recording: RemoteRecording, type: string): Promise<FileTranscription> {
    const service = transcriber()
    if (!service) throw new Error('no speech service that takes files is chosen')
    const { baseUrl, apiKey, model } = service
    const language = openAiLanguageCode(recording.sourceLanguage ?? 'auto')
    const form = new FormData()
    form.set('file', new Blob([new Uint8Array(audio)], { type }), recording.fileName ?? 'recording')
    form.set('model', model)
    if (language) form.set('language', language)
    const response = await fetch(`${baseUrl}/audio/transcriptions`, {
      ...{ method: 'POST', body: form, redirect: 'error', signal: timeLimit(TIMEOUT_MS) },
      headers: apiKey ? { authorization: `Bearer ${apiKey}` } : {},
    })
    const text = parseJsonRecord(await readBoundedText(response, MAX_ANSWER_BYTES))?.text
    // What else the service says could repeat what was said.
    if (!response.ok || typeof text !== 'string')
      throw new Error(`the speech service has not understood the file (HTTP ${response.status})`)
    return { text, provider: 'litellm-batch', model, audioBytes: audio.length }
  }

  return async function transcribeRemoteVoiceInput(payload: unknown): Promise<FileTranscription> {
    const recording = normalizeVoiceTranscribeRequest(payload)
    // What could not be fetched is left for another try.
    const bytes = await recordings.download(recording.ossKey, MAX_VOICE_AUDIO_BYTES, recording.secret)
    try {
      if (!bytes) throw new Error(`语音录音超过上限 ${Math.round(MAX_VOICE_AUDIO_BYTES / 1024 / 1024)}MB`)
      return await transcribe(bytes, recording, recording.mimeType ?? '')
    } finally {
      await recordings.remove(recording.ossKey).catch((error: unknown) => {
        log.warn('a recording of a phone was not removed', { error: errorText(error) })
      })
    }
  }
}

function normalizeVoiceTranscribeRequest(payload: unknown): RemoteRecording {
  if (!isRecord(payload)) throw new Error('voice:transcribe 请求体必须为 object')
  const ossKey = textOf(payload.ossKey)
  if (!ossKey) throw new Error('voice:transcribe 缺少 ossKey')
  const { secret, mimeType, fileName, sourceLanguage } = payload
  return {
    ossKey,
    secret: textOf(secret),
    mimeType: textOf(mimeType),
    fileName: textOf(fileName),
    sourceLanguage: textOf(sourceLanguage),
  }
}
