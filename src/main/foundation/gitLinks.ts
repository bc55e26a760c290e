import fs from 'node:fs'
import path from 'node:path'
import { errorCode } from './errorCode'

/** Some hundred thousand files. */
const MAX_INDEX_BYTES = 64 * 1024 * 1024
/** A repository within another one, as the index has its kind. */
const LINK = Buffer.from([0, 0, 0xe0, 0])
const NAME_LENGTH = 0xfff

/**
 * The places of other repositories that an index names; git looks into them together with its own. Nothing when it can't be
 * told.
 */
export function findGitLinks(gitFolder: string): readonly string[] | undefined {
  try {
    // A part of the index can lie in files beside it.
    const names = fs.readdirSync(gitFolder).filter((name) => name === 'index' || name.startsWith('sharedindex.'))
    const found = names.map((name) => readLinks(path.join(gitFolder, name)))
    return found.some((links) => !links) ? undefined : [...new Set(found.flatMap((links) => links ?? []))]
  } catch (error) {
    return ['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '') ? [] : undefined
  }
}

function readLinks(file: string): readonly string[] | undefined {
  const stats = fs.statSync(file)
  if (!stats.isFile() || stats.size > MAX_INDEX_BYTES) return undefined
  const index = fs.readFileSync(file)
  // Most repositories have none, and nobody needs to go through all their files.
  if (!index.includes(LINK)) return []
  // Only the length of the hashes tells which kind they are.
  return [20, 32].map((length) => parseLinks(index, length)).find((links) => links !== undefined)
}

function parseLinks(index: Buffer, hashLength: number): readonly string[] | undefined {
  const [version, count] = [index.readUInt32BE(4), index.readUInt32BE(8)]
  const links: string[] = []
  let at = 12
  let name: Buffer = Buffer.alloc(0)
  for (let entry = 0; entry < count; entry++) {
    const flagsAt = at + 40 + hashLength
    if (flagsAt + 4 > index.length) return undefined
    const flags = index.readUInt16BE(flagsAt)
    let start = flagsAt + (flags & 0x4000 ? 4 : 2)
    let kept = 0
    if (version === 4) {
      // How much of the name before falls away.
      let byte = index[start++] ?? 0
      let cut = byte & 0x7f
      while (byte & 0x80) {
        byte = index[start++] ?? 0
        cut = (cut + 1) * 128 + (byte & 0x7f)
      }
      kept = name.length - cut
    }
    const end = index.indexOf(0, start)
    if (end < 0 || kept < 0) return undefined
    const isLink = index.subarray(at + 24, at + 28).equals(LINK)
    if (version === 4) name = Buffer.concat([name.subarray(0, kept), index.subarray(start, end)])
    else if (isLink) name = index.subarray(start, end)
    const length = version === 4 ? name.length : end - start
    if (!length || Math.min(length, NAME_LENGTH) !== (flags & NAME_LENGTH)) return undefined
    if (isLink) links.push(name.toString())
    at = version === 4 ? end + 1 : at + ((end - at + 8) & ~7)
  }
  return links
}
