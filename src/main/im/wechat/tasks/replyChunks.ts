import { randomUUID } from 'node:crypto'
import { MAX_OUTBOX_CHUNKS } from '../../../localDb'
import { chunkWechatText, filterInlineCodeAware } from '../ilink/replyText'
import type { OutboxChunk } from './taskStore'

const MAX_PICTURES = 4

export interface Reply {
  readonly kind: OutboxChunk['kind']
  /** In Markdown. */
  readonly text: string
  readonly mediaAbsPaths?: readonly string[]
}

export interface ReplyWords {
  /** For an answer that says nothing. */
  readonly nothing: string
  /** Where the rest is read. */
  readonly cut: string
}

/** An answer in the parts in which it is sent. Each picture is one of its own: a part that comes twice is short. */
export function createReplyChunks({ kind, text, mediaAbsPaths = [] }: Reply, words: ReplyWords): OutboxChunk[] {
  const pictures = mediaAbsPaths.slice(0, MAX_PICTURES)
  const room = MAX_OUTBOX_CHUNKS - pictures.length
  const texts = chunkWechatText(filterInlineCodeAware(text).trim())
  if (texts.length > room) texts.splice(room - 1, texts.length, words.cut)
  if (!texts.length && !pictures.length) texts.push(words.nothing)
  const parts = [
    ...texts.map((part) => ({ text: part })),
    ...pictures.map((absPath) => ({ text: '', mediaJson: JSON.stringify([{ absPath, clientId: randomUUID() }]) })),
  ]
  return parts.map((part, chunkIndex) => ({ id: randomUUID(), clientId: randomUUID(), kind, chunkIndex, ...part }))
}
