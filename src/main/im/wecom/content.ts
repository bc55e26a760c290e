import { createDecipheriv } from 'node:crypto'
import { isRecord, type JsonRecord, recordsIn, textOf } from '@marnu/maker-shared/records'

/** Enciphered, with a key of its own. */
export interface WecomMedia {
  readonly name: string
  readonly isPicture: boolean
  readonly media: JsonRecord
}

export interface WecomContent {
  readonly text: string
  readonly files: readonly WecomMedia[]
}

const KINDS = ['mixed', 'text', 'voice', 'image', 'file', 'video']

/** Of a message, and of one that is quoted, which doesn't always say its kind. */
export function readContent(body: JsonRecord): WecomContent {
  const msgtype = body.msgtype ?? KINDS.find((kind) => isRecord(body[kind]))
  const items = msgtype === 'mixed' && isRecord(body.mixed) ? recordsIn(body.mixed.msg_item) : [{ ...body, msgtype }]
  const texts: string[] = []
  const files: WecomMedia[] = []
  for (const [place, item] of items.entries()) {
    const content = item[String(item.msgtype)]
    if (!isRecord(content)) continue
    if (item.msgtype === 'text' || item.msgtype === 'voice') texts.push(textOf(content.content) ?? '')
    else {
      const isPicture = item.msgtype === 'image'
      const ending = isPicture ? '.jpg' : item.msgtype === 'video' ? '.mp4' : ''
      const name = textOf(content.filename) ?? `${item.msgtype}-${place + 1}${ending}`
      files.push({ media: content, name, isPicture })
    }
  }
  return { text: texts.filter(Boolean).join('\n'), files }
}

/** In groups the bot gets only what names it, and nobody tells it its name: it is the only one, or stands first. */
export function withoutOwnName(text: string): string {
  const names = text.match(/(?<=^|\s)@[^\s@]{1,64}/g) ?? []
  const [first = ''] = names
  return names.length === 1 || text.trimStart().startsWith(first) ? text.replace(first, '').trim() : text
}

/** AES with a padding of up to 32 bytes, which Node doesn't know. */
export function decipher(bytes: Buffer, aeskey: string): Buffer {
  const key = Buffer.from(aeskey, 'base64')
  const cipher = createDecipheriv('aes-256-cbc', key, key.subarray(0, 16)).setAutoPadding(false)
  const plain = Buffer.concat([cipher.update(bytes), cipher.final()])
  const padding = plain.at(-1) ?? 0
  return padding >= 1 && padding <= 32 ? plain.subarray(0, -padding) : plain
}
