import fs from 'node:fs'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'

interface SaveBodyOptions {
  /** "w" begins a file, "a" goes on with one, "wx" refuses one that is there. */
  readonly flags: 'w' | 'a' | 'wx'
  readonly signal: AbortSignal
  /** Sees each piece before it is written, and ends the download by throwing. */
  readonly onPiece: (piece: Buffer) => void
}

/** Writes what a server sends into a file, as it comes. */
export async function saveBody(
  body: NonNullable<Response['body']>,
  file: string,
  { flags, signal, onPiece }: SaveBodyOptions,
): Promise<void> {
  await pipeline(
    Readable.fromWeb(body as ReadableStream<Uint8Array>),
    async function* (pieces: AsyncIterable<Buffer>) {
      for await (const piece of pieces) {
        onPiece(piece)
        yield piece
      }
    },
    fs.createWriteStream(file, { flags, mode: 0o600 }),
    { signal },
  )
}
