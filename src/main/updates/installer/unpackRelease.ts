import fs from 'node:fs'
import { pipeline } from 'node:stream/promises'
import { createGunzip } from 'node:zlib'
import * as tar from 'tar'

const DEBIAN_MAGIC = '!<arch>\n'
const MEMBER_HEADER = 60
const CHUNK = 1024 * 1024

/** Takes one version out of a Debian package or an archive, without the folders in which it lies there. */
export async function unpackRelease(file: string, version: string, folder: string): Promise<void> {
  const part = await findData(file)
  const place = `/releases/${version}/`
  const isOfRelease = (name: string) => `/${name}`.includes(place)
  // "./opt/marnu/releases/1.2.3/…" or "marnu/releases/1.2.3/…"
  const strip = part.isDebian ? 5 : 3
  const failures: Error[] = []
  const unpack = tar.x({
    cwd: folder,
    strip,
    filter: isOfRelease,
    // Each of them would be one more request for each of many files.
    noMtime: true,
    preserveOwner: false,
    // What is missing of a version would only show when it is needed.
    onwarn: (code, message) => void (code === 'TAR_ENTRY_INFO' || failures.push(new Error(String(message)))),
  })
  const packed = fs.createReadStream(file, { start: part.start, end: part.end, highWaterMark: CHUNK })
  // Node's own is a good deal faster than that of the library.
  if (part.isGzip) await pipeline(packed, createGunzip({ chunkSize: CHUNK }), unpack)
  else await pipeline(packed, unpack)
  if (failures[0]) throw failures[0]
}

interface Part {
  readonly isDebian: boolean
  readonly isGzip: boolean
  readonly start: number
  readonly end: number
}

/** A Debian package is a plain row of members, each behind a header; the files lie in "data.tar". */
async function findData(file: string): Promise<Part> {
  const handle = await fs.promises.open(file)
  try {
    const { size } = await handle.stat()
    const read = async (position: number, length: number) =>
      (await handle.read(Buffer.alloc(length), 0, length, position)).buffer.toString('latin1')
    if ((await read(0, DEBIAN_MAGIC.length)) !== DEBIAN_MAGIC) {
      return { isDebian: false, isGzip: true, start: 0, end: size - 1 }
    }
    for (let at = DEBIAN_MAGIC.length; at + MEMBER_HEADER <= size; ) {
      const header = await read(at, MEMBER_HEADER)
      const length = Number(header.slice(48, 58))
      if (!header.endsWith('`\n') || !Number.isSafeInteger(length)) break
      const start = at + MEMBER_HEADER
      if (header.startsWith('data.tar')) {
        return { isDebian: true, isGzip: header.startsWith('data.tar.gz'), start, end: start + length - 1 }
      }
      at = start + length + (length % 2)
    }
    throw new Error('the package is damaged')
  } finally {
    await handle.close()
  }
}
