/*
 * Talks to the Telegram Bot API over HTTP and describes the parts of its updates that are used.
 * `call` and `callForm` both go through `ask`, which unwraps the result or throws a
 * `TelegramApiError`, while `file` hands back the raw response of a download. A fetch that fails
 * or is aborted rejects with its own error, so a caller can tell a refusal from a lost connection.
 * `filesOf` turns the media fields of a message into one list in which each file has a name.
 */
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'

const BASE = 'https://api.telegram.org'

/** An answer that says no. A network that fails says nothing. */
export class TelegramApiError extends Error {
  override readonly name = 'TelegramApiError'
  /**
   * The code from the answer's body, or the HTTP status where the body has none.
   */
  readonly errorCode: number
  /**
   * Seconds to wait before the next try; undefined when the answer names none, or 0.
   */
  readonly retryAfter: number | undefined
  constructor(method: string, errorCode: number, description: string, retryAfter: number | undefined) {
    super(`${method}: ${description}`)
    this.errorCode = errorCode
    this.retryAfter = retryAfter
  }
}

export type TelegramApi = ReturnType<typeof createTelegramApiClient>

/** The token is a part of every address, so no address gets into a message or a log. */
export function createTelegramApiClient(token: string, fetch: typeof globalThis.fetch) {
  async function ask<T>(method: string, init: RequestInit): Promise<T> {
    const response = await fetch(`${BASE}/bot${token}/${method}`, { method: 'POST', ...init })
    // A body that is no JSON record ends as a refusal, too: a gateway's HTML page with status 502
    // gives the code 502 and the text "HTTP 502".
    const { ok, result, error_code, description, parameters } = parseJsonRecord(await response.text()) ?? {}
    // The result is cast, not checked: `T` is the caller's word for what the method returns.
    if (ok === true) return result as T
    const retryAfter = isRecord(parameters) ? Number(parameters.retry_after) || undefined : undefined
    const code = typeof error_code === 'number' ? error_code : response.status
    const said = typeof description === 'string' ? description : `HTTP ${response.status}`
    throw new TelegramApiError(method, code, said, retryAfter)
  }
  return {
    call: <T>(method: string, params: object = {}, signal?: AbortSignal): Promise<T> =>
      ask(method, {
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify(params),
        ...(signal && { signal }),
      }),
    // No content type is set, because fetch has to write it itself with the boundary of the form.
    callForm: <T>(method: string, form: FormData, signal?: AbortSignal): Promise<T> =>
      ask(method, { body: form, ...(signal && { signal }) }),
    // A GET that bypasses `ask`: a status such as 404 doesn't throw, so the caller has to look at
    // it before using the body.
    async file(filePath: string, signal: AbortSignal): Promise<Response> {
      return fetch(`${BASE}/file/bot${token}/${filePath}`, { signal })
    },
  }
}

export interface TelegramUser {
  readonly id: number
  readonly is_bot: boolean
  readonly first_name: string
  readonly last_name?: string
  readonly username?: string
  /** Of the bot itself: false while its privacy mode hides what isn't said to it. */
  readonly can_read_all_group_messages?: boolean
}

interface TelegramFile {
  readonly file_id: string
  readonly file_size?: number
  readonly file_name?: string
  readonly mime_type?: string
}

export interface TelegramMessage {
  readonly message_id: number
  readonly message_thread_id?: number
  readonly is_topic_message?: boolean
  readonly date: number
  readonly chat: { readonly id: number; readonly type: string; readonly title?: string }
  readonly from?: TelegramUser
  readonly text?: string
  readonly caption?: string
  readonly media_group_id?: string
  readonly has_protected_content?: boolean
  readonly forward_origin?: object
  readonly reply_to_message?: TelegramMessage
  /**
   * The same picture in several sizes, not several pictures.
   */
  readonly photo?: readonly TelegramFile[]
  readonly document?: TelegramFile
  readonly audio?: TelegramFile
  readonly voice?: TelegramFile
  readonly video?: TelegramFile
  readonly video_note?: TelegramFile
  readonly sticker?: TelegramFile & { readonly emoji?: string }
}

export interface TelegramUpdate {
  readonly update_id: number
  readonly message?: TelegramMessage
  readonly callback_query?: {
    readonly id: string
    readonly from: TelegramUser
    readonly data?: string
    readonly message?: TelegramMessage
  }
}

export type NamedFile = TelegramFile & { readonly file_name: string }

/** The files of a message, under names where it has none. */
export function filesOf(message: TelegramMessage): readonly NamedFile[] {
  const { photo, document, audio, voice, video, video_note, sticker, message_id } = message
  // `toSorted` leaves the message's own array as it is. A missing size counts as 0, so of 900,
  // 40000 and none the 40000 is taken; an empty list gives no photo.
  const largest = photo?.toSorted((a, b) => (b.file_size ?? 0) - (a.file_size ?? 0))[0]
  // The file is spread last, so its own name and type win over the defaults. A voice message
  // without a name in message 17 becomes "voice-17.ogg", while a document called "plan.pdf" keeps
  // its name.
  const named = (file: TelegramFile | undefined, name: string, mime_type: string) =>
    file ? [{ mime_type, file_name: name, ...file }] : []
  // Kinds that are absent add nothing, so a message of text alone gives an empty list.
  return [
    ...named(largest, `photo-${message_id}.jpg`, 'image/jpeg'),
    ...named(document, `file-${message_id}`, 'application/octet-stream'),
    ...named(audio, `audio-${message_id}.mp3`, 'audio/mpeg'),
    ...named(voice, `voice-${message_id}.ogg`, 'audio/ogg'),
    ...named(video ?? video_note, `video-${message_id}.mp4`, 'video/mp4'),
    ...named(sticker, `sticker-${message_id}.webp`, 'image/webp'),
  ]
}
