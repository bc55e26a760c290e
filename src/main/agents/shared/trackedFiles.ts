import fs from 'node:fs'
import path from 'node:path'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { statsOf } from './folderReader'

/** Some hundred thousand files. */
const MAX_INDEX_BYTES = 64 * 1024 * 1024
const MAX_FOUND = 1000
const MAX_KNOWN = 200
const NAME_LENGTH = 0xfff

const known = new BoundedMap<string, readonly string[]>(MAX_KNOWN)

/**
 * The files of this name that git keeps below a folder, as its index tells: looking through a whole project would take too
 * long. The index is searched for the name as it lies there, which takes some milliseconds for a large one.
 */
export function trackedFiles(gitFolder: string, top: string, name: string): readonly string[] {
  const file = path.join(gitFolder, 'index')
  const stats = statsOf(file)
  if (!stats?.isFile() || stats.size > MAX_INDEX_BYTES) return []
  const key = [file, name, stats.ino, stats.size, stats.mtimeNs].join('\0')
  const found = known.get(key) ?? findNames(fs.readFileSync(file), name)
  known.set(key, found)
  return found.map((one) => path.join(top, one))
}

/** The name of an entry ends with a zero and follows its own length. */
function findNames(index: Buffer, name: string): readonly string[] {
  const wanted = Buffer.from(`/${name}\0`)
  const names: string[] = []
  for (let at = index.indexOf(wanted); at >= 0 && names.length < MAX_FOUND; at = index.indexOf(wanted, at + 1)) {
    const end = at + wanted.length - 1
    const length = lengthOfName(index, end, wanted.length)
    if (length) names.push(index.toString('utf8', end - length, end))
  }
  return names
}

function lengthOfName(index: Buffer, end: number, shortest: number): number | undefined {
  for (let length = shortest; length < NAME_LENGTH && end - length >= 4; length++) {
    const isLength = (at: number) => (index.readUInt16BE(at) & NAME_LENGTH) === length
    // Some entries have two more bytes in between.
    const hasMore = (index.readUInt16BE(end - length - 4) & 0x4000) !== 0
    if (isLength(end - length - 2) || (hasMore && isLength(end - length - 4))) return length
  }
  return undefined
}
