import { isRecord, type JsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { WechatIlinkError } from './ilinkError'

export const MessageItemType = { TEXT: 1, IMAGE: 2, VOICE: 3, FILE: 4, VIDEO: 5 } as const

/** Who has written a message. The other is the bot itself. */
const FROM_USER = 1

export interface InboundMedia {
  readonly kind: 'image' | 'video' | 'file' | 'voice'
  /** The whole address, where the service tells it. */
  readonly downloadUrl?: string
  readonly encryptedQuery: string
  readonly aesKeyHex?: string
  readonly aesKeyBase64?: string
  /** Of what is encrypted. */
  readonly byteLength?: number
  readonly md5Hex?: string
  readonly fileName?: string
  /** What the service has heard in a voice message. */
  readonly transcript?: string
}

export interface Quote {
  readonly title?: string
  readonly text?: string
  readonly media: readonly InboundMedia[]
}

export interface InboundMessage {
  /** Empty when nothing tells it from another one. */
  readonly stableId: string
  readonly seq: number
  readonly peerId: string
  /** What an answer needs. */
  readonly contextToken: string
  /** When it was written, where the service says so. */
  readonly createdAt?: number
  readonly text: string
  readonly media: readonly InboundMedia[]
  readonly quote?: Quote
}

/** Nothing for what the bot itself has written, and for what can't be answered. */
export function decodeMessage(value: unknown): InboundMessage | undefined {
  const message = recordOf(value)
  const { message_type: type, from_user_id: peerId, context_token: contextToken, create_time_ms: createdAt } = message
  if (type !== FROM_USER || typeof peerId !== 'string' || typeof contextToken !== 'string') return undefined
  if (!peerId || !contextToken) return undefined
  const items = itemsOf(message)
  const quote = decodeQuote(message)
  return {
    stableId: stableInboundMessageId(message),
    seq: isCount(message.seq) ? message.seq : 0,
    peerId,
    contextToken,
    ...(isCount(createdAt) && createdAt > 0 && { createdAt }),
    text: items.flatMap((item) => (item.type === MessageItemType.TEXT ? (readItemText(item) ?? []) : [])).join('\n'),
    media: items.flatMap((item) => decodeItemMedia(item) ?? []),
    ...(quote && { quote }),
  }
}

/** By which a message is known that the service sends again. */
export function stableInboundMessageId({ client_id: clientId, message_id: messageId, seq }: JsonRecord): string {
  const ownId = textOf(clientId)
  if (ownId) return `client:${ownId.trim()}`
  const givenId = isWholeNumber(messageId) ? String(messageId) : textOf(messageId)
  if (givenId) return `message:${givenId.trim()}`
  return isWholeNumber(seq) ? `seq:${seq}` : ''
}

/** Newer apps may tell only the id of what is quoted: then there is nothing to show. */
export function decodeQuote(message: JsonRecord): Quote | undefined {
  const quoted = [message, ...itemsOf(message)].map((holder) => holder.ref_msg).find(isRecord)
  if (!quoted) return undefined
  const title = typeof quoted.title === 'string' && quoted.title ? { title: quoted.title } : {}
  if (!isRecord(quoted.message_item)) return 'title' in title ? { ...title, media: [] } : undefined
  const text = readItemText(quoted.message_item)
  const media = decodeItemMedia(quoted.message_item)
  return { ...title, ...(text && { text }), media: media ? [media] : [] }
}

const itemsOf = ({ item_list: items }: JsonRecord): readonly JsonRecord[] =>
  Array.isArray(items) ? items.filter(isRecord) : []

function readItemText({ type, text_item: text, voice_item: voice }: JsonRecord): string | undefined {
  const said = type === MessageItemType.TEXT ? text : type === MessageItemType.VOICE ? voice : undefined
  const words = recordOf(said).text
  return typeof words === 'string' ? words : undefined
}

const MEDIA_ITEMS = [
  [MessageItemType.IMAGE, 'image'],
  [MessageItemType.VOICE, 'voice'],
  [MessageItemType.FILE, 'file'],
  [MessageItemType.VIDEO, 'video'],
] as const

function decodeItemMedia(item: JsonRecord): InboundMedia | undefined {
  const kind = MEDIA_ITEMS.find(([type]) => type === item.type)?.[1]
  const described = kind && item[`${kind}_item`]
  if (!kind || !isRecord(described)) return undefined
  const media = recordOf(described.media)
  const text = (name: string, value: unknown) => (textOf(value) ? { [name]: value } : {})
  const length = kind === 'file' ? Number(textOf(described.len) ?? described.len) : Number.NaN
  return {
    kind,
    encryptedQuery: textOf(media.encrypt_query_param) ?? '',
    ...text('downloadUrl', media.full_url),
    ...text('aesKeyHex', described.aeskey),
    ...text('aesKeyBase64', media.aes_key),
    ...text('md5Hex', described.md5 ?? described.video_md5),
    ...text('fileName', described.file_name),
    ...text('transcript', kind === 'voice' && described.text),
    ...(Number.isSafeInteger(length) && length >= 0 && { byteLength: length }),
  }
}

export interface UploadedMedia {
  readonly kind: InboundMedia['kind']
  readonly encryptedQuery: string
  readonly aesKeyBase64: string
  readonly byteLength?: number
  readonly encryptedByteLength?: number
}

export function mediaItemFor(uploaded: UploadedMedia, fileName: string): JsonRecord {
  const { kind, encryptedQuery, aesKeyBase64, byteLength, encryptedByteLength = byteLength } = uploaded
  const media = { encrypt_query_param: encryptedQuery, aes_key: aesKeyBase64, encrypt_type: 1 }
  switch (kind) {
    case 'image':
      return { type: MessageItemType.IMAGE, image_item: { media, mid_size: encryptedByteLength } }
    case 'video':
      return { type: MessageItemType.VIDEO, video_item: { media, video_size: encryptedByteLength } }
    case 'file': {
      const length = byteLength !== undefined && { len: String(byteLength) }
      return { type: MessageItemType.FILE, file_item: { media, file_name: fileName, ...length } }
    }
    case 'voice':
      throw new WechatIlinkError('PROTOCOL_ERROR', 'Outbound voice messages are not supported.')
  }
}

const isWholeNumber = (value: unknown): value is number => typeof value === 'number' && Number.isInteger(value)
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0
