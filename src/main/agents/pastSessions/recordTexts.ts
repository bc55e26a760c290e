import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import type { ImportedPicture } from './types'

const MAX_TITLE_CHARS = 100
/** The models take no larger ones. */
const MAX_PICTURE_BYTES = 10 * 1024 * 1024

/** The first line that says something, for a list. */
export function titleOf(text: string): string {
  const line = (text.match(/\S[^\n]*/)?.[0] ?? '').replace(/\s+/g, ' ').trim()
  return line.length > MAX_TITLE_CHARS ? `${line.slice(0, MAX_TITLE_CHARS - 1).trimEnd()}…` : line
}

/** The blocks of a content; a plain text is one. */
export function blocksOf(content: unknown): readonly JsonRecord[] {
  if (typeof content === 'string') return [{ type: 'text', text: content }]
  return Array.isArray(content) ? content.filter(isRecord) : []
}

const TEXT_TYPES: readonly unknown[] = ['text', 'input_text', 'output_text']

export const textsOf = (blocks: readonly JsonRecord[]): readonly string[] =>
  blocks.flatMap(({ type, text }) => (TEXT_TYPES.includes(type) && typeof text === 'string' ? text : []))

/** What editors add about the file that is open in them. */
export const withoutOpenedFile = (text: string) =>
  text.replace(/<ide_(opened_file|selection)>(?:(?!<ide_\1>)[\s\S])*?<\/ide_\1>/g, '\n')

export function readPicture(mimeType: unknown, data: unknown): ImportedPicture | undefined {
  if (typeof mimeType !== 'string' || typeof data !== 'string' || data.length > (MAX_PICTURE_BYTES * 4) / 3)
    return undefined
  const bytes = Buffer.from(data, 'base64')
  return bytes.length ? { mimeType: mimeType.toLowerCase(), bytes: new Uint8Array(bytes) } : undefined
}
