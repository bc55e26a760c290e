import { promisify } from 'node:util'
import { crc32, inflateRaw } from 'node:zlib'

const inflate = promisify(inflateRaw)

const END_OF_ARCHIVE = 0x06054b50
const END_LENGTH = 22
const MAX_COMMENT = 0xffff
const LISTED_ENTRY = 0x02014b50
const LISTED_LENGTH = 46
const ENTRY = 0x04034b50
const ENTRY_LENGTH = 30
const ENCRYPTED = 1
const STORED = 0
const DEFLATED = 8
const FILE_TYPE = 0o170000
const REGULAR_FILE = 0o100000
/** Text shrinks to a tenth, seldom to a fiftieth. What grows more was made to fill a disk. */
const MAX_GROWTH = 200
const GROWS_FREELY = 1024 * 1024

export class ZipError extends Error {
  override readonly name = 'ZipError'
  readonly code: 'damaged' | 'too-large'
  constructor(code: ZipError['code'], cause?: unknown) {
    super(`the zip archive is ${code}`, { cause })
    this.code = code
  }
}

/** Of a zip archive, not unpacked yet. Its name can lead anywhere. */
export interface ZipEntry {
  /** Of a folder it ends with a slash. */
  readonly name: string
  /** Neither a link nor a device. */
  readonly isOrdinary: boolean
  readonly isExecutable: boolean
  /** Fails for more bytes than these. */
  read(maxBytes: number): Promise<Buffer>
}

/** What an archive holds, in its order. It fails where that is damaged. */
export function* listZip(archive: Buffer): Generator<ZipEntry, void> {
  try {
    const end = findEnd(archive)
    let at = archive.readUInt32LE(end + 16)
    for (let left = archive.readUInt16LE(end + 10); left > 0; left--) {
      if (archive.readUInt32LE(at) !== LISTED_ENTRY) throw new ZipError('damaged')
      const entry = at
      const nameEnd = at + LISTED_LENGTH + archive.readUInt16LE(at + 28)
      at = nameEnd + archive.readUInt16LE(at + 30) + archive.readUInt16LE(at + 32)
      const mode = archive.readUInt32LE(entry + 38) >>> 16
      yield {
        name: archive.toString('utf8', entry + LISTED_LENGTH, nameEnd).replaceAll('\\', '/'),
        isOrdinary: !(mode & FILE_TYPE) || (mode & FILE_TYPE) === REGULAR_FILE,
        isExecutable: (mode & 0o100) !== 0,
        read: (maxBytes) => readEntry(archive, entry, maxBytes),
      }
    }
  } catch (error) {
    // It says that something lies where the archive has ended.
    throw error instanceof RangeError ? new ZipError('damaged', error) : error
  }
}

function findEnd(archive: Buffer): number {
  const first = Math.max(0, archive.length - END_LENGTH - MAX_COMMENT)
  for (let at = archive.length - END_LENGTH; at >= first; at--) {
    if (archive.readUInt32LE(at) === END_OF_ARCHIVE) return at
  }
  throw new ZipError('damaged')
}

async function readEntry(archive: Buffer, entry: number, maxBytes: number): Promise<Buffer> {
  const flags = archive.readUInt16LE(entry + 8)
  const method = archive.readUInt16LE(entry + 10)
  const checksum = archive.readUInt32LE(entry + 16)
  const packedSize = archive.readUInt32LE(entry + 20)
  const start = archive.readUInt32LE(entry + 42)
  if (flags & ENCRYPTED || (method !== STORED && method !== DEFLATED)) throw new ZipError('damaged')
  if (start + ENTRY_LENGTH > archive.length || archive.readUInt32LE(start) !== ENTRY) throw new ZipError('damaged')
  const dataStart = start + ENTRY_LENGTH + archive.readUInt16LE(start + 26) + archive.readUInt16LE(start + 28)
  const packed = archive.subarray(dataStart, dataStart + packedSize)
  if (packed.length !== packedSize) throw new ZipError('damaged')
  const bytes = method === STORED ? packed : await unpack(packed, maxBytes)
  if (bytes.length > maxBytes) throw new ZipError('too-large')
  if (crc32(bytes) !== checksum) throw new ZipError('damaged')
  return bytes
}

/** To how much so many bytes may grow. */
export const maxUnpacked = (packedBytes: number): number => Math.max(GROWS_FREELY, packedBytes * MAX_GROWTH)

/** What the archive says of the size counts for nothing. */
async function unpack(packed: Buffer, maxBytes: number): Promise<Buffer> {
  const maxOutputLength = Math.max(1, Math.min(maxBytes, maxUnpacked(packed.length)))
  try {
    return await inflate(packed, { maxOutputLength })
  } catch (error) {
    throw new ZipError(error instanceof RangeError ? 'too-large' : 'damaged', error)
  }
}
