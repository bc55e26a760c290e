import fs from 'node:fs'
import path from 'node:path'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { errorCode } from './errorCode'

/** Some hundred thousand files. */
const MAX_BYTES = 64 * 1024 * 1024
/** No system has longer names. */
const MAX_NAME = 4096
const NAME_LENGTH = 0xfff
/** A repository within another one, as the index has its kind. */
const LINK = 0xe000
/** A folder with such a file can be a repository, too. */
const HEAD = Buffer.from('/HEAD')

export interface GitIndex {
  /** The places of other repositories; git looks into them together with its own. */
  readonly links: readonly string[]
  /** The files below the top that are called "HEAD". */
  readonly heads: readonly string[]
}

const known = new BoundedMap<string, GitIndex>(50)

/** What a repository keeps, as its index tells. Nothing when it can't be told. */
export function readGitIndex(gitFolder: string): GitIndex | undefined {
  try {
    // A part of the index can lie in files beside it.
    const names = fs.readdirSync(gitFolder).filter((name) => name === 'index' || name.startsWith('sharedindex.'))
    const parts = names.map((name) => readPart(path.join(gitFolder, name)))
    const links = new Set(parts.flatMap((part) => part?.links ?? []))
    // The name of such an entry stands in another part.
    if (parts.includes(undefined) || links.has('')) return undefined
    return { links: [...links], heads: [...new Set(parts.flatMap((part) => part?.heads ?? []))] }
  } catch (error) {
    return ['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '') ? { links: [], heads: [] } : undefined
  }
}

function readPart(file: string): GitIndex | undefined {
  const stats = fs.statSync(file, { bigint: true })
  if (!stats.isFile() || stats.size > MAX_BYTES) return undefined
  const key = [file, stats.ino, stats.size, stats.mtimeNs, stats.ctimeNs].join('\0')
  const before = known.get(key)
  if (before) return before
  const index = fs.readFileSync(file)
  // Only the length of the hashes tells which kind they are.
  const part = parseIndex(index, 20) ?? parseIndex(index, 32)
  if (part) known.set(key, part)
  return part
}

function parseIndex(index: Buffer, hashLength: number): GitIndex | undefined {
  if (index.length < 12) return undefined
  const [version, count] = [index.readUInt32BE(4), index.readUInt32BE(8)]
  if (version < 2 || version > 4) return undefined
  const links: string[] = []
  const heads: string[] = []
  const name = Buffer.alloc(MAX_NAME)
  let length = 0
  let at = 12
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
      kept = length - cut
    }
    // A longer name tells its length only by its end.
    const told = flags & NAME_LENGTH
    const end = told < NAME_LENGTH ? start + told - kept : index.indexOf(0, start)
    length = kept + end - start
    if (kept < 0 || end < start || length > MAX_NAME || index[end] !== 0) return undefined
    for (let from = start, to = kept; from < end; from++, to++) name[to] = index[from] ?? 0
    if (index.readUInt32BE(at + 24) === LINK) links.push(name.toString('utf8', 0, length))
    else if (endsWith(name, length, HEAD)) heads.push(name.toString('utf8', 0, length))
    at = version === 4 ? end + 1 : at + ((end - at + 8) & ~7)
  }
  return { links, heads }
}

function endsWith(name: Buffer, length: number, end: Buffer): boolean {
  let left = length < end.length ? -1 : end.length
  while (left > 0 && name[length - end.length + left - 1] === end[left - 1]) left--
  return left === 0
}
