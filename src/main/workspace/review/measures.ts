import fs, { constants } from 'node:fs'
import { promisify } from 'node:util'
import { bytesOfText } from '@marnu/maker-shared/diffs/byteText'
import { MAX_COUNTED_FILE_BYTES, REVIEW_DIFF_IO_CONCURRENCY } from './limits'
import { mapLimited } from './mapLimited'
import { fileAddress, type Repository } from './repository'
import type { FileChange } from './repositoryChanges'

const MIB = 1024 * 1024

export interface NumstatRecord {
  readonly additions: number
  readonly deletions: number
  readonly isBinary: boolean
}

/** The counts of `git diff --numstat -z` by path; of a renamed file by its new one. */
export function parseNumstat(text: string): ReadonlyMap<string, NumstatRecord> {
  const records = new Map<string, NumstatRecord>()
  const tokens = text.split('\0').filter(Boolean)
  for (let at = 0; at < tokens.length; at++) {
    const [added, deleted, ...rest] = (tokens[at] ?? '').split('\t')
    if (added === undefined || deleted === undefined) continue
    let path = rest.join('\t')
    if (!path) {
      path = tokens[at + 2] ?? tokens[at + 1] ?? ''
      at += 2
    }
    const isBinary = added === '-' || deleted === '-'
    const count = (digits: string) => (isBinary ? 0 : Number(digits) || 0)
    records.set(path, { additions: count(added), deletions: count(deleted), isBinary })
  }
  return records
}

/** The size of each file's newest side, by path. What can't be found out is missing. */
export async function readChangedBytesMap(
  repository: Repository,
  changes: readonly FileChange[],
): Promise<ReadonlyMap<string, number>> {
  const sizes = new Map<string, number>()
  const oids = new Map<string, string>()
  for (const { path, status, size, oldOid, newOid, isSubmodule } of changes) {
    const oid = status === 'deleted' ? oldOid : newOid
    if (size !== null) sizes.set(path, size)
    else if (oid && !isSubmodule) oids.set(path, oid)
  }
  const found = await readObjectSizeMap(repository, [...oids.values()])
  for (const [path, oid] of oids) {
    const size = found.get(oid)
    if (size !== undefined) sizes.set(path, size)
  }
  return sizes
}

/** Asks for all at once, and one by one for those without an answer. */
export async function readObjectSizeMap(
  repository: Repository,
  oids: readonly string[],
): Promise<ReadonlyMap<string, number>> {
  const asked = oids.filter((oid) => /^[0-9a-f]{4,64}$/i.test(oid))
  const sizes = new Map<string, number>()
  if (!asked.length) return sizes
  const note = (oid: string, answer = '') => {
    if (/^\d+$/.test(answer)) sizes.set(oid, Number(answer))
  }
  const output = await repository
    .read(['cat-file', '--batch-check=%(objecttype) %(objectsize)'], {
      stdin: `${asked.join('\n')}\n`,
      maxStdoutBytes: Math.max(MIB, 64 * asked.length),
    })
    .catch(() => '')
  const lines = output.split('\n')
  for (const [at, oid] of asked.entries()) note(oid, lines[at]?.split(' ')[1])
  await mapLimited(
    asked.filter((oid) => !sizes.has(oid)),
    REVIEW_DIFF_IO_CONCURRENCY,
    async (oid) => note(oid, (await repository.read(['cat-file', '-s', oid]).catch(() => '')).trim()),
  )
  return sizes
}

/** The lines of a file that git doesn't know yet; 0 for what is no text or too large to count. */
export async function countUntrackedTextLines(
  { root }: Repository,
  { path, size, isLink }: Pick<FileChange, 'path' | 'size' | 'isLink'>,
): Promise<number> {
  if (!size || size > MAX_COUNTED_FILE_BYTES || isLink) return 0
  try {
    const content = await readPlainFile(fileAddress(root, path), size)
    if (!content.length || content.includes(0)) return 0
    let lines = content.at(-1) === LINE_FEED ? 0 : 1
    for (let at = content.indexOf(LINE_FEED); at >= 0; at = content.indexOf(LINE_FEED, at + 1)) lines++
    return lines
  } catch {
    return 0 // a count is no reason to show nothing
  }
}

/** A file that became a link in the meantime is not followed, and a pipe not waited for. */
async function readPlainFile(address: Buffer, size: number): Promise<Buffer> {
  const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants
  const file = await open(address, O_RDONLY | O_NOFOLLOW | O_NONBLOCK)
  try {
    const { bytesRead, buffer } = await read(file, Buffer.allocUnsafe(size), 0, size, 0)
    return buffer.subarray(0, bytesRead)
  } finally {
    await close(file)
  }
}
// There can be thousands of these files, and a handle of `fs.promises` costs more than what it reads.
const [open, read, close] = [promisify(fs.open), promisify(fs.read), promisify(fs.close)]
const LINE_FEED = 10

/** The files that the project merges as a whole: their lines say nothing. */
export async function bulkMergeBinaryPaths(
  repository: Repository,
  paths: readonly string[],
): Promise<ReadonlySet<string>> {
  if (!paths.length) return new Set()
  const output = await repository
    .read(['check-attr', '-z', '--stdin', 'merge'], {
      stdin: bytesOfText(paths.map((path) => `${path}\0`).join('')),
      maxStdoutBytes: Math.max(MIB, 256 * paths.length),
    })
    .catch(() => '')
  const items = output.split('\0')
  const isBinary = (at: number) => at % 3 === 0 && items[at + 1] === 'merge' && items[at + 2] === 'binary'
  return new Set(items.filter((_, at) => isBinary(at)))
}
