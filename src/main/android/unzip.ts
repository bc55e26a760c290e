/*
 * Takes the files whose names match out of a zip archive held in memory. It finds the end record,
 * walks the central directory that this points to, and goes from a matching entry to its data.
 * Offsets and lengths are used as the archive states them, and names are returned unchanged.
 */
import { promisify } from 'node:util'
import { inflateRaw } from 'node:zlib'
import { MAX_UNPACKED_BYTES } from './limits'

const inflate = promisify(inflateRaw)
const END_LENGTH = 22
const LISTED_LENGTH = 46
const ENTRY_LENGTH = 30

/** These files of an archive whose digest was looked at. */
export async function unzipOnly(
  archive: Buffer,
  wanted: RegExp,
): Promise<readonly { readonly name: string; readonly bytes: Buffer }[]> {
  // Searches backwards from the last place where an end record fits, since a comment may follow
  // that record.
  const end = archive.lastIndexOf('PK\x05\x06', archive.length - END_LENGTH, 'latin1')
  if (end < 0) throw new Error('this is no zip archive')
  const files: { readonly name: string; readonly bytes: Buffer }[] = []
  let at = archive.readUInt32LE(end + 16)
  for (let left = archive.readUInt16LE(end + 10); left > 0; left--) {
    const nameEnd = at + LISTED_LENGTH + archive.readUInt16LE(at + 28)
    const name = archive.toString('utf8', at + LISTED_LENGTH, nameEnd)
    if (wanted.test(name)) {
      const start = archive.readUInt32LE(at + 42)
      // The name and extra field are measured again in the local header, because their lengths
      // there may differ from the listed ones.
      const data = start + ENTRY_LENGTH + archive.readUInt16LE(start + 26) + archive.readUInt16LE(start + 28)
      const packed = archive.subarray(data, data + archive.readUInt32LE(at + 20))
      const isPacked = archive.readUInt16LE(at + 10) !== 0
      // Unpacking fails once it exceeds the limit. A stored file is a view of the archive's memory
      // and not a copy.
      const bytes = isPacked ? await inflate(packed, { maxOutputLength: MAX_UNPACKED_BYTES }) : packed
      files.push({ name, bytes })
    }
    // The next entry starts behind the name, the extra field and the comment of this one.
    at = nameEnd + archive.readUInt16LE(at + 30) + archive.readUInt16LE(at + 32)
  }
  return files
}
