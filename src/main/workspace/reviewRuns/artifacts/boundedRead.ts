import { constants } from 'node:fs'
import fs from 'node:fs/promises'

export class ReviewArtifactTooLargeError extends Error {
  override readonly name = 'ReviewArtifactTooLargeError'
}

/** All bytes of a file that is one file, of one name, and stays as it is meanwhile. */
export async function readPathBounded(path: string, maxBytes: number): Promise<Buffer> {
  // A pipe would never open, and a link may lead elsewhere by now.
  const file = await fs.open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0))
  try {
    const before = await file.stat()
    if (!before.isFile()) throw new Error('not a regular file')
    if (before.nlink !== 1) throw new Error('multiply linked artifact file')
    if (before.size > maxBytes) throw new ReviewArtifactTooLargeError(`artifact exceeds ${maxBytes} bytes`)
    const data = await file.readFile()
    const after = await file.stat()
    if (after.nlink !== 1 || after.size !== before.size || after.mtimeMs !== before.mtimeMs) {
      throw new Error('file changed while it was being read')
    }
    return data
  } finally {
    await file.close()
  }
}

/** How much of a text may be signs that no text has. */
const MAX_STRANGE_SHARE = 0.02

/** The text of a file with line feeds alone; null when it isn't one. */
export function decodeText(bytes: Uint8Array): string | null {
  const text = decode(bytes)
  if (!text) return text
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what tells that it is no text
  const counts = [/\uFFFD/g, /[\x00-\x08\x0b\x0c\x0e-\x1f]/g].map((signs) => text.match(signs)?.length ?? 0)
  if (counts.some((count) => count / text.length > MAX_STRANGE_SHARE)) return null
  return text.replace(/\r\n?/g, '\n')
}

function decode(bytes: Uint8Array): string | null {
  const [first, second] = bytes
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes)
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes)
  return bytes.includes(0) ? null : new TextDecoder().decode(bytes)
}
