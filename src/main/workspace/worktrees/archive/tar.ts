/*
 * Turns entries into 512-byte blocks and back. A writer sends what tarHeader yields, then the
 * content, then padding(size), and TAR_END once at the close. readTar follows the same order over
 * a stream, with ByteSource cutting its chunks to the lengths asked for. Names and targets have
 * one character per byte, so their lengths count bytes.
 */
import { toBytes } from './archivedTree'

// Tar as the GNU program writes and reads it. The packages that do this take names for text and would lose the files
// whose names are not.

const BLOCK = 512
const LONG_NAME = 'L'
const LONG_TARGET = 'K'
export const TAR_KINDS = { file: '0', link: '2', directory: '5' } as const

export interface TarEntry {
  readonly name: string
  readonly kind: keyof typeof TAR_KINDS
  readonly mode: number
  readonly mtimeSeconds: number
  readonly size: number
  readonly target: string
}

export function* tarHeader({ name, kind, mode, mtimeSeconds, size, target }: TarEntry): Generator<Buffer> {
  for (const [text, type] of [
    [name, LONG_NAME],
    [target, LONG_TARGET],
  ] as const) {
    // Exactly 100 bytes still fit, as a full field needs no closing zero. A name of 120 goes ahead
    // as content of 121 bytes, zero included, with 391 of padding.
    if (text.length <= 100) continue
    const bytes = toBytes(`${text}\0`)
    yield block('././@LongLink', type, { size: bytes.length })
    yield bytes
    yield padding(bytes.length)
  }
  yield block(name, TAR_KINDS[kind], { mode, mtimeSeconds, size, target })
}

/**
 * Fills up the last block: 1 gives 511, while 512 gives 0 through the outer remainder.
 */
export const padding = (size: number) => Buffer.alloc((BLOCK - (size % BLOCK)) % BLOCK)
export const TAR_END = Buffer.alloc(2 * BLOCK)

function block(
  name: string,
  type: string,
  { mode = 0o644, mtimeSeconds = 0, size = 0, target = '' }: Partial<TarEntry>,
): Buffer {
  const bytes = Buffer.alloc(BLOCK)
  const number = (value: number, at: number, length: number) => {
    // Negative values become 0 and fractions are cut. One place stays free for a closing zero: a
    // size has 11 digits, enough for one byte less than 8 GiB, and from 8 GiB on takes the binary
    // form.
    const octal = Math.max(0, Math.trunc(value)).toString(8)
    if (octal.length < length) bytes.write(octal.padStart(length - 1, '0'), at, 'latin1')
    else {
      bytes.writeUInt8(0x80, at) // a number too large for digits stands there as it is
      bytes.writeBigUInt64BE(BigInt(value), at + length - 8)
    }
  }
  toBytes(name).copy(bytes, 0, 0, 100)
  number(mode & 0o7777, 100, 8)
  number(0, 108, 8)
  number(0, 116, 8)
  number(size, 124, 12)
  number(mtimeSeconds, 136, 12)
  // The sum counts its own field as eight spaces, so these stand there first; the type lands on
  // byte 156.
  bytes.write(`        ${type}`, 148, 'latin1')
  toBytes(target).copy(bytes, 157, 0, 100)
  bytes.write('ustar  ', 257, 'latin1')
  // Comes last, since it sums all other fields. The highest sum, 512 × 255 = 130560, is 377000 in
  // octal and fits six digits.
  bytes.write(`${checksum(bytes).toString(8).padStart(6, '0')}\0 `, 148, 'latin1')
  return bytes
}

const checksum = (bytes: Buffer) => bytes.reduce((sum, byte) => sum + byte, 0)

/** Reads the entries of an archive. The content of each must be read, or skipped, before the next comes. */
export async function* readTar(
  stream: AsyncIterable<Buffer>,
): AsyncGenerator<TarEntry & { readonly content: AsyncIterable<Buffer> }> {
  const source = new ByteSource(stream)
  let long: { name?: string; target?: string } = {}
  for (;;) {
    const header = await source.take(BLOCK)
    if (!header.some(Boolean)) break
    const text = (at: number, length: number) => header.toString('latin1', at, at + length).replace(/\0.*/s, '')
    const number = (at: number, length: number) =>
      header.readUInt8(at) === 0x80
        ? Number(header.readBigUInt64BE(at + length - 8))
        : Number.parseInt(text(at, length) || '0', 8)
    const size = number(124, 12)
    const type = text(156, 1)
    if (type === LONG_NAME || type === LONG_TARGET) {
      const value = (await source.take(size)).toString('latin1', 0, size - 1)
      // A long name and a long target may precede the same entry, so the second must not drop the
      // first.
      long = { ...long, [type === LONG_NAME ? 'name' : 'target']: value }
      await source.take(padding(size).length)
      continue
    }
    const kind = (['file', 'link', 'directory'] as const).find((name) => TAR_KINDS[name] === type)
    if (!kind) throw new Error('the archive is damaged')
    // Nothing is read until someone iterates. A reader takes all of it or none: leaving a loop
    // early closes the generator, and the rest would be taken for padding and headers.
    const content = source.pass(size)
    const facts = { kind, mode: number(100, 8), mtimeSeconds: number(136, 12), size }
    yield { name: long.name ?? text(0, 100), target: long.target ?? text(157, 100), ...facts, content }
    for await (const _ of content) {
      // What the reader left of it.
    }
    await source.take(padding(size).length)
    long = {}
  }
  await source.skipRest()
}

class ByteSource {
  readonly #chunks: AsyncIterator<Buffer>
  #rest: Buffer = Buffer.alloc(0)

  constructor(stream: AsyncIterable<Buffer>) {
    this.#chunks = stream[Symbol.asyncIterator]()
  }

  async take(length: number): Promise<Buffer> {
    const parts: Buffer[] = []
    for await (const part of this.pass(length)) parts.push(part)
    return Buffer.concat(parts)
  }

  async *pass(length: number): AsyncGenerator<Buffer> {
    for (let left = length; left > 0; ) {
      if (!this.#rest.length) this.#rest = await this.#next()
      // With 1000 bytes at hand and 512 asked for, 488 stay for the next call; a longer request
      // goes on to further chunks.
      const part = this.#rest.subarray(0, left)
      this.#rest = this.#rest.subarray(part.length)
      left -= part.length
      yield part
    }
  }

  /** A cipher tells only at the end of its stream whether the bytes are genuine. */
  async skipRest(): Promise<void> {
    while (!(await this.#chunks.next()).done);
  }

  async #next(): Promise<Buffer> {
    const { done, value } = await this.#chunks.next()
    // Also reached when the closing zero block is missing, so an archive that ends right after an
    // entry isn't taken for whole.
    if (done) throw new Error('the archive is cut short')
    return value
  }
}
