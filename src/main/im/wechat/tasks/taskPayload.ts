import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { ImInboundMessage } from '../../types'
import type { InboundMedia } from '../ilink/messages'

/** A message as it waits for its session. Its files are still where the service keeps them. */
export interface StoredMessage extends Omit<ImInboundMessage, 'attachments' | 'unavailable'> {
  readonly media?: readonly InboundMedia[]
  /** Of the message that it answers: a picture is mostly meant by a reply to it. */
  readonly quotedMedia?: readonly InboundMedia[]
  /** It waits for no file that came before it. */
  readonly isOrder?: boolean
}

export function parseTaskPayload(text: string): StoredMessage {
  const payload = parseJsonRecord(text)
  const { media = [], quotedMedia = [] } = payload ?? {}
  const isSound =
    [payload?.messageId, payload?.chatId, payload?.userId, payload?.text].every((part) => typeof part === 'string') &&
    [media, quotedMedia].every((list) => Array.isArray(list) && list.every(isInboundMedia))
  if (isSound) return payload as unknown as StoredMessage
  throw Object.assign(new Error('A stored message is not understood.'), { code: 'WECHAT_TASK_PAYLOAD_INVALID' })
}

const isInboundMedia = (value: unknown): value is InboundMedia =>
  isRecord(value) && /^(?:image|video|file|voice)$/.test(String(value.kind)) && typeof value.encryptedQuery === 'string'
