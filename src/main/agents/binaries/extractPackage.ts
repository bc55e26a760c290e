import fs from 'node:fs'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { createGunzip } from 'node:zlib'

const BLOCK = 512

/**
 * Unpacks an archive as npm makes them, without the folder that everything in it lies in. They hold files and folders
 * only; an entry of another kind, or one that leads out of the target, is refused.
 */
export async function extractPackage(archive: string, target: string): Promise<void> {
  await pipeline(fs.createReadStream(archive), createGunzip(), async (bytes: AsyncIterable<Buffer>) => {
    const input = new ByteReader(bytes)
    let longName: string | undefined
    for (;;) {
      const header = await input.read(BLOCK)
      if (header.length < BLOCK || header[0] === 0) break
      const size = Number.parseInt(field(header, 124, 12), 8) || 0
      const type = field(header, 156, 1) || '0'
      if (type === 'x' || type === 'L') {
        const text = (await input.read(size)).toString('utf8')
        longName = type === 'L' ? text.replace(/\0.*$/s, '') : (/\d+ path=(.*)\n/.exec(text)?.[1] ?? longName)
      } else if (type === 'g') await input.skip(size)
      else {
        const prefix = field(header, 345, 155)
        const name = longName ?? (prefix && `${prefix}/`) + field(header, 0, 100)
        longName = undefined
        const file = safePath(target, name)
        if (type === '5') fs.mkdirSync(file, { recursive: true })
        else if (type === '0') await writeEntry(file, Number.parseInt(field(header, 100, 8), 8), size, input)
        else throw new Error(`the package holds something that is no file: ${name}`)
      }
      await input.skip((BLOCK - (size % BLOCK)) % BLOCK)
    }
    await input.drain()
  })
}

const field = (header: Buffer, start: number, length: number) =>
  header
    .toString('utf8', start, start + length)
    .replace(/\0.*$/s, '')
    .trim()

function safePath(target: string, name: string): string {
  const parts = name.split('/').slice(1).filter(Boolean)
  if (name.startsWith('/') || parts.some((part) => part === '..' || /[\\:]/.test(part))) {
    throw new Error(`the package holds an unsafe path: ${name}`)
  }
  return path.join(target, ...parts)
}

async function writeEntry(file: string, mode: number, size: number, input: ByteReader): Promise<void> {
  fs.mkdirSync(path.dirname(file), { recursive: true })
  const handle = await fs.promises.open(file, 'w', mode & 0o111 ? 0o755 : 0o644)
  try {
    for (let left = size; left > 0; ) {
      const piece = await input.some(left)
      if (!piece.length) throw new Error('the package ends too early')
      await handle.writeFile(piece)
      left -= piece.length
    }
  } finally {
    await handle.close()
  }
}

/** Reads a stream in the pieces that the archive's form asks for. */
class ByteReader {
  readonly #chunks: AsyncIterator<Buffer>
  #rest: Buffer = Buffer.alloc(0)

  constructor(chunks: AsyncIterable<Buffer>) {
    this.#chunks = chunks[Symbol.asyncIterator]()
  }

  /** At least one byte and at most so many; none at the end. */
  async some(max: number): Promise<Buffer> {
    while (!this.#rest.length) {
      const next = await this.#chunks.next()
      if (next.done) return this.#rest
      this.#rest = next.value
    }
    const piece = this.#rest.subarray(0, max)
    this.#rest = this.#rest.subarray(piece.length)
    return piece
  }

  async read(length: number): Promise<Buffer> {
    const pieces: Buffer[] = []
    for (let left = length; left > 0; ) {
      const piece = await this.some(left)
      if (!piece.length) break
      pieces.push(piece)
      left -= piece.length
    }
    return Buffer.concat(pieces)
  }

  async skip(length: number): Promise<void> {
    for (let left = length; left > 0; ) {
      const piece = await this.some(left)
      if (!piece.length) return
      left -= piece.length
    }
  }

  async drain(): Promise<void> {
    while ((await this.some(Number.MAX_SAFE_INTEGER)).length);
  }
}
