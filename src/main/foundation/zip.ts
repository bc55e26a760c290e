import { promisify } from 'node:util'
import { crc32, deflateRaw } from 'node:zlib'
import { maxUnpacked } from './unzip'

const deflate = promisify(deflateRaw)
/** The first day that an archive can name: the same files make the same archive, whenever that is. */
const FIRST_DAY = 0x21
const NAMES_ARE_UTF8 = 0x800

export interface ZippedFile {
  readonly name: string
  /** A large one is read when its turn has come. */
  readonly content: string | Uint8Array | (() => Promise<Uint8Array>)
  readonly mode?: number
}

interface ZipOptions {
  /** Stores as it is what shrinks too well: our readers take that for something that was made to fill a disk. */
  readonly storesRepetition?: boolean
}

/** A zip archive with exactly these names. */
export async function zip(
  files: readonly ZippedFile[],
  { storesRepetition = false }: ZipOptions = {},
): Promise<Buffer> {
  const bodies: Buffer[] = []
  const list: Buffer[] = []
  let offset = 0
  for (const { name, content, mode = 0o100644 } of files) {
    const given = typeof content === 'function' ? await content() : content
    const bytes = Buffer.from(given as Uint8Array)
    const deflated = await deflate(bytes)
    const isStored = storesRepetition && bytes.length > maxUnpacked(deflated.length)
    const packed = isStored ? bytes : deflated
    const path = Buffer.from(name)
    const common = Buffer.alloc(26)
    common.writeUInt16LE(20, 0)
    common.writeUInt16LE(NAMES_ARE_UTF8, 2)
    common.writeUInt16LE(isStored ? 0 : 8, 4)
    common.writeUInt16LE(FIRST_DAY, 8)
    common.writeUInt32LE(crc32(bytes), 10)
    common.writeUInt32LE(packed.length, 14)
    common.writeUInt32LE(bytes.length, 18)
    common.writeUInt16LE(path.length, 22)
    const tail = Buffer.alloc(14)
    tail.writeUInt32LE((mode << 16) >>> 0, 6)
    tail.writeUInt32LE(offset, 10)
    list.push(Buffer.from('PK\x01\x02\x14\x03', 'latin1'), common, tail, path)
    const body = Buffer.concat([Buffer.from('PK\x03\x04', 'latin1'), common, path, packed])
    bodies.push(body)
    offset += body.length
  }
  const listed = Buffer.concat(list)
  const end = Buffer.alloc(22)
  end.write('PK\x05\x06', 'latin1')
  end.writeUInt16LE(files.length, 8)
  end.writeUInt16LE(files.length, 10)
  end.writeUInt32LE(listed.length, 12)
  end.writeUInt32LE(offset, 16)
  return Buffer.concat([...bodies, listed, end])
}
