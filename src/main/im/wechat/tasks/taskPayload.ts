import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'

export interface WechatTaskAttachment {
  readonly kind: 'image' | 'file'
  readonly storage: 'marnu-media' | 'file'
  readonly absPath: string
  readonly originalName: string
  readonly mimeType: string
  readonly url?: string
}

/** What a message says, as it waits for its session. */
export interface WechatTaskPayload {
  readonly text: string
  /** The words that it answers. */
  readonly replyContext?: string
  readonly attachments: readonly WechatTaskAttachment[]
  /** What came along and could not be taken, with the reason, for the agent. */
  readonly unsupportedMedia: readonly string[]
}

export function parseTaskPayload(text: string): WechatTaskPayload {
  const { text: said, replyContext, attachments = [], unsupportedMedia } = parseJsonRecord(text) ?? {}
  const isSound =
    typeof said === 'string' &&
    (replyContext === undefined || typeof replyContext === 'string') &&
    Array.isArray(attachments) &&
    attachments.every(isWechatTaskAttachment) &&
    Array.isArray(unsupportedMedia) &&
    unsupportedMedia.every((item) => typeof item === 'string')
  if (isSound) return { text: said, ...(replyContext !== undefined && { replyContext }), attachments, unsupportedMedia }
  throw Object.assign(new Error('A stored message is not understood.'), { code: 'WECHAT_TASK_PAYLOAD_INVALID' })
}

export function isWechatTaskAttachment(value: unknown): value is WechatTaskAttachment {
  const item: JsonRecord = isRecord(value) ? value : {}
  return (
    (item.kind === 'image' || item.kind === 'file') &&
    (item.storage === 'marnu-media' || item.storage === 'file') &&
    [item.absPath, item.originalName, item.mimeType].every((text) => typeof text === 'string') &&
    (item.url === undefined || typeof item.url === 'string')
  )
}
