/*
 * Loads a regular file into memory and turns `file:` addresses into local paths. Both ways pass
 * the same path check before the disk is touched. A read looks at the path, opens it and looks at
 * both again, so that the returned stat and bytes belong to the file seen first.
 */
import fs, { type BigIntStats } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { isSameFile } from './heldFolder'
import { isNetworkPath } from './places'

const PIECE = 64 * 1024

/** Reads a regular file that is the same one from the first look to the last. */
export function readFileSafelySync({ filePath, maxBytes }: { readonly filePath: string; readonly maxBytes?: number }): {
  readonly buffer: Buffer
  readonly stat: BigIntStats
} {
  checkPath(filePath, 'File')
  const before = fs.lstatSync(filePath, { bigint: true, throwIfNoEntry: false })
  if (!before) throw Object.assign(new Error(`File not found: ${filePath}`), { code: 'ENOENT' })
  const checkSize = (size: number | bigint) => {
    if (maxBytes !== undefined && size > maxBytes) throw new Error(`File exceeds ${maxBytes} bytes: ${filePath}`)
  }
  if (!before.isFile()) throw new Error(`Not a regular file: ${filePath}`)
  checkSize(before.size)
  // A constant that the platform lacks counts as 0 and leaves the flags as they are. Without
  // O_NONBLOCK, opening a pipe put there since the first look would wait for a writer.
  const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = fs.constants
  const handle = fs.openSync(filePath, O_RDONLY | O_NOFOLLOW | O_NONBLOCK)
  try {
    const stat = fs.fstatSync(handle, { bigint: true })
    const now = fs.lstatSync(filePath, { bigint: true, throwIfNoEntry: false })
    // The handle is compared with the first look, then the path with the handle: this notices a
    // swap before the opening as well as one after it.
    if (!stat.isFile() || !isSameFile(stat, before) || !now || !isSameFile(now, stat)) {
      throw new Error(`File changed while it was read: ${filePath}`)
    }
    checkSize(stat.size)
    return { buffer: maxBytes === undefined ? fs.readFileSync(handle) : readPieces(handle, maxBytes, checkSize), stat }
  } finally {
    fs.closeSync(handle)
  }
}

function readPieces(handle: number, maxBytes: number, checkSize: (size: number) => void): Buffer {
  const pieces: Buffer[] = []
  for (let size = 0; ; ) {
    // One byte more than allowed is asked for: with a limit of 4 the buffer holds 5, and a fifth
    // byte makes `checkSize` throw. Each round needs its own buffer, since `subarray` shares its
    // memory.
    const piece = Buffer.alloc(Math.max(1, Math.min(PIECE, maxBytes + 1)))
    const length = fs.readSync(handle, piece)
    if (!length) return Buffer.concat(pieces)
    size += length
    checkSize(size)
    pieces.push(piece.subarray(0, length))
  }
}

/** The path of a `file:` address on this computer. */
export function resolveLocalFileUrl(address: string): string {
  const url = URL.canParse(address) ? new URL(address) : undefined
  if (url?.protocol !== 'file:') throw new Error(`Invalid file:// URL: ${address}`)
  if (url.hostname && url.hostname !== 'localhost') {
    throw new Error(`file:// URLs with remote hosts are not allowed: ${address}`)
  }
  if (/%(?:2f|5c)/i.test(url.pathname)) throw new Error(`file:// URLs cannot encode path separators: ${address}`)
  url.hostname = ''
  const place = fileURLToPath(url)
  checkPath(place, 'Local file URL')
  return place
}

/** Windows would log in at a network path before anything could be looked at. */
function checkPath(place: string, name: string): void {
  if (!place || place.includes('\0')) throw new Error(`${name} path is invalid`)
  if (process.platform === 'win32' && isNetworkPath(place)) throw new Error(`${name} path must not be on the network`)
}
