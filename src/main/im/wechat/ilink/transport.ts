import type { JsonRecord } from '@marnu/maker-shared/records'
import { textOf } from '@marnu/maker-shared/records'
import { timeLimit } from '../../../foundation/timeLimit'
import { validateTencentIlinkBaseUrl } from './addresses'
import { prepareWechatUpload, uploadWechatCiphertext } from './media'
import { decodeMessage, type InboundMessage, MessageItemType, mediaItemFor, type UploadedMedia } from './messages'
import { askIlink, type IlinkClient } from './requests'

/** The service would wait longer, but a line that died unnoticed is to be found soon. */
const POLL_MS = 10_000
const FROM_BOT = 2
const FINISHED = 2
const MEDIA_TYPES = { image: 1, video: 2, file: 3 } as const

export interface IlinkAccount {
  readonly botToken: string
  readonly baseUrl: string
}

export interface Updates {
  readonly messages: readonly InboundMessage[]
  /** Where the next poll goes on. It is stored together with the messages, or they come again. */
  readonly cursor: string
}

interface ToPeer {
  readonly peerId: string
  readonly contextToken: string
  /** The same with each try, though the service may show a message twice all the same. */
  readonly clientId: string
}

export interface SentMedia extends UploadedMedia {
  readonly fileName: string
}

/** The way to one bot account, for as long as its login holds. */
export class WechatIlinkTransport {
  readonly #client: IlinkClient
  readonly #baseUrl: URL
  readonly #botToken: string

  constructor(client: IlinkClient, { botToken, baseUrl }: IlinkAccount) {
    this.#client = client
    this.#baseUrl = validateTencentIlinkBaseUrl(baseUrl)
    this.#botToken = botToken
  }

  /** Waits for some seconds until somebody writes. */
  async getUpdates(cursor: string, signal: AbortSignal): Promise<Updates> {
    const enough = timeLimit(POLL_MS)
    const polled = AbortSignal.any([signal, enough])
    const { msgs, get_updates_buf: next } = await this.#ask('getupdates', { get_updates_buf: cursor }, polled).catch(
      (error) => {
        if (enough.aborted && !signal.aborted) return {} as JsonRecord
        throw error
      },
    )
    return {
      messages: (Array.isArray(msgs) ? msgs : []).flatMap((message) => decodeMessage(message) ?? []),
      cursor: textOf(next) ?? cursor,
    }
  }

  /** Resolves once the service has taken it. */
  sendMessage({ text, ...to }: ToPeer & { readonly text: string }, signal: AbortSignal): Promise<void> {
    return this.#send(to, { type: MessageItemType.TEXT, text_item: { text } }, signal)
  }

  async uploadMedia(
    file: {
      readonly peerId: string
      readonly bytes: Uint8Array
      readonly fileName: string
      readonly kind: keyof typeof MEDIA_TYPES
    },
    signal: AbortSignal,
  ): Promise<SentMedia> {
    const { peerId, bytes, fileName, kind } = file
    const { aesKeyHex, ciphertext, fileKey, md5Hex } = prepareWechatUpload(bytes)
    const place = await this.#ask(
      'getuploadurl',
      {
        filekey: fileKey,
        media_type: MEDIA_TYPES[kind],
        to_user_id: peerId,
        rawsize: bytes.length,
        rawfilemd5: md5Hex,
        filesize: ciphertext.length,
        no_need_thumb: true,
        aeskey: aesKeyHex,
      },
      signal,
    )
    const address = { uploadFullUrl: textOf(place.upload_full_url), uploadParam: textOf(place.upload_param) }
    const upload = { ...address, fileKey, ciphertext }
    return {
      kind,
      fileName,
      encryptedQuery: await uploadWechatCiphertext(upload, this.#client.fetch, signal),
      // Of the digits, not of what they stand for.
      aesKeyBase64: Buffer.from(aesKeyHex).toString('base64'),
      byteLength: bytes.length,
      encryptedByteLength: ciphertext.length,
    }
  }

  sendMedia({ uploaded, ...to }: ToPeer & { readonly uploaded: SentMedia }, signal: AbortSignal): Promise<void> {
    return this.#send(to, mediaItemFor(uploaded, uploaded.fileName), signal)
  }

  /** Before the first poll. */
  async notifyStart(signal: AbortSignal): Promise<void> {
    await this.#ask('msg/notifystart', {}, signal)
  }

  async notifyStop(signal: AbortSignal): Promise<void> {
    await this.#ask('msg/notifystop', {}, signal)
  }

  async #send({ peerId, contextToken, clientId }: ToPeer, item: JsonRecord, signal: AbortSignal): Promise<void> {
    const msg = {
      from_user_id: '',
      to_user_id: peerId,
      client_id: clientId,
      message_type: FROM_BOT,
      message_state: FINISHED,
      context_token: contextToken,
      item_list: [item],
    }
    await this.#ask('sendmessage', { msg }, signal)
  }

  #ask(path: string, body: JsonRecord, signal: AbortSignal): Promise<JsonRecord> {
    return askIlink(this.#client, this.#baseUrl, { path, body, botToken: this.#botToken }, signal)
  }
}
