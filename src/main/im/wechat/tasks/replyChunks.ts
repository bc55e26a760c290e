import { randomUUID } from 'node:crypto'
import { MAX_OUTBOX_CHUNKS } from '../../../localDb'
import { chunkWechatText, filterInlineCodeAware } from '../ilink/replyText'
import type { OutboxChunk } from './taskStore'

/** One answer brings no more along. */
export const MAX_FILES = 4

export interface ReplyFile {
  readonly absPath: string
  readonly name?: string | undefined
}

export interface Reply {
  readonly kind: OutboxChunk['kind']
  /** In Markdown. */
  readonly text: string
  readonly files?: readonly ReplyFile[]
}

export interface ReplyWords {
  /** For an answer that says nothing. */
  readonly nothing: string
  /** Where the rest is read. */
  readonly cut: string
  /** For those that are left out. */
  readonly missingFiles: (count: number) => string
}

/** An answer in the parts in which it is sent. Each file is one of its own: a part that comes twice is short. */
export function createReplyChunks({ kind, text, files = [] }: Reply, words: ReplyWords): OutboxChunk[] {
  const sent = files.slice(0, MAX_FILES)
  const leftOut = files.length - sent.length
  const room = MAX_OUTBOX_CHUNKS - sent.length - (leftOut ? 1 : 0)
  const texts = chunkWechatText(filterInlineCodeAware(text).trim())
  if (texts.length > room) texts.splice(room - 1, texts.length, words.cut)
  if (!texts.length && !sent.length) texts.push(words.nothing)
  const parts = [
    ...texts.map((part) => ({ text: part })),
    ...sent.map((file) => ({ text: '', mediaJson: JSON.stringify([{ ...file, clientId: randomUUID() }]) })),
    ...(leftOut ? [{ text: words.missingFiles(leftOut) }] : []),
  ]
  return parts.map((part, chunkIndex) => ({ id: randomUUID(), clientId: randomUUID(), kind, chunkIndex, ...part }))
}
