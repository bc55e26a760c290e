import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { ImAttachment, ImInboundMessage } from '../../types'

/** A message as it waits for its session. */
export function parseTaskPayload(text: string): ImInboundMessage {
  const payload = parseJsonRecord(text)
  const { attachments } = payload ?? {}
  const isSound =
    [payload?.messageId, payload?.chatId, payload?.userId, payload?.text].every((part) => typeof part === 'string') &&
    Array.isArray(attachments) &&
    attachments.every(isWechatTaskAttachment)
  if (isSound) return payload as unknown as ImInboundMessage
  throw Object.assign(new Error('A stored message is not understood.'), { code: 'WECHAT_TASK_PAYLOAD_INVALID' })
}

function isWechatTaskAttachment(value: unknown): value is ImAttachment {
  const { kind, absPath, name, mimeType, url }: JsonRecord = isRecord(value) ? value : {}
  return (
    (kind === 'image' || kind === 'file') &&
    [absPath, name, mimeType].every((text) => typeof text === 'string') &&
    (url === undefined || typeof url === 'string')
  )
}
