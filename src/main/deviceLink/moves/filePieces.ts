import { mkdir, open, stat } from 'node:fs/promises'
import path from 'node:path'

const PIECE_BYTES = 1024 * 1024

export interface FilePiece {
  readonly moveId: string
  /** One of a few names that both computers know. */
  readonly name: string
  readonly offset: number
  /** Of the whole file. */
  readonly total: number
  readonly bytes: Uint8Array
}

/** Brings a file there, from the place up to which it is there already. */
export async function sendFile(
  file: string,
  put: (piece: Pick<FilePiece, 'offset' | 'total' | 'bytes'>) => Promise<number>,
  { signal, tell }: { readonly signal: AbortSignal; readonly tell: (sent: number) => void },
): Promise<void> {
  const total = (await stat(file)).size
  let offset = await put({ offset: 0, total, bytes: new Uint8Array() })
  while (offset < total) {
    signal.throwIfAborted()
    offset = await put({ offset, total, bytes: await readPiece(file, offset) })
    tell(offset)
  }
}

/** Nothing stays open while a piece is on its way, which can take long. */
async function readPiece(file: string, offset: number): Promise<Uint8Array> {
  const source = await open(file)
  try {
    const { buffer, bytesRead } = await source.read(new Uint8Array(PIECE_BYTES), 0, PIECE_BYTES, offset)
    if (!bytesRead) throw new Error('the file has become shorter')
    return buffer.subarray(0, bytesRead)
  } finally {
    await source.close()
  }
}

/** Answers how much of the file is there. A piece that comes twice, or too early, changes nothing. */
export async function receivePiece(
  file: string,
  { offset, bytes }: Pick<FilePiece, 'offset' | 'bytes'>,
): Promise<number> {
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
  const target = await open(file, 'a', 0o600)
  try {
    const { size } = await target.stat()
    if (size !== offset || !bytes.length) return size
    await target.appendFile(bytes)
    return size + bytes.length
  } finally {
    await target.close()
  }
}

export const sizeOf = async (file: string): Promise<number> => (await stat(file).catch(() => null))?.size ?? -1
