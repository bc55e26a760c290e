import { constants } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import type { AgentContentBlock, AgentUserMessage } from '../../engine/types'

interface InlineImage {
  readonly mediaType: ImageMediaType
  /** Base64. */
  readonly data: string
}

type ImageMediaType = 'image/png' | 'image/jpeg' | 'image/gif' | 'image/webp'

/** What a message says: one text, and the pictures that go with it. */
export interface UserInput {
  readonly text: string
  readonly images: readonly InlineImage[]
}

export interface UserInputOptions {
  /** How a file is named in the text, so that the agent knows it for a file. */
  readonly nameFile: (path: string) => string
  readonly maxEncodedImageBytes: number
}

/** Pictures are sent along; one that can't be read or is too large is named like any other file. */
export async function readUserInput(
  content: AgentUserMessage['content'],
  { nameFile, maxEncodedImageBytes }: UserInputOptions,
): Promise<UserInput> {
  if (typeof content === 'string') return { text: content, images: [] }
  const parts = await Promise.all(
    content.map(async (block: AgentContentBlock) => {
      if (block.type === 'text') return block.text
      const image = block.type === 'image' ? await readInlineImage(block.path, maxEncodedImageBytes) : undefined
      return image ?? nameFile(block.path)
    }),
  )
  const texts = parts.filter((part) => typeof part === 'string')
  return { text: texts.reduce(joinWords, ''), images: parts.filter((part) => typeof part !== 'string') }
}

const joinWords = (before: string, next: string) =>
  before && next && !/\s$/.test(before) && !/^\s/.test(next) ? `${before} ${next}` : before + next

/** The file as a picture for a request, or undefined when it is none, is too large or can't be read. */
async function readInlineImage(path: string, maxEncodedBytes: number): Promise<InlineImage | undefined> {
  let file: FileHandle | undefined
  try {
    // A named pipe would otherwise wait for its writer.
    file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
    const stats = await file.stat()
    if (!stats.isFile() || !fits(stats.size, maxEncodedBytes)) return undefined
    const bytes = await file.readFile()
    const mediaType = detectImageMediaType(bytes)
    return mediaType && fits(bytes.length, maxEncodedBytes) ? { mediaType, data: bytes.toString('base64') } : undefined
  } catch {
    return undefined // The agent is told the path instead and meets the fault itself.
  } finally {
    await file?.close()
  }
}

const fits = (size: number, maxEncodedBytes: number) => size > 0 && Math.ceil(size / 3) * 4 <= maxEncodedBytes

function detectImageMediaType(bytes: Buffer): ImageMediaType | undefined {
  const has = (text: string, offset = 0) => bytes.toString('latin1', offset, offset + text.length) === text
  if (has('\x89PNG\r\n\x1a\n')) return 'image/png'
  if (has('\xff\xd8\xff')) return 'image/jpeg'
  if (has('GIF87a') || has('GIF89a')) return 'image/gif'
  return has('RIFF') && has('WEBP', 8) ? 'image/webp' : undefined
}
