import type { Dirent } from 'node:fs'
import { lstat, opendir } from 'node:fs/promises'
import path from 'node:path'

export interface Usage {
  readonly files: number
  readonly bytes: number
  /** There is more than anybody can count in good time. */
  readonly tripped: boolean
}

/** How many entries of a folder are in hand at once. It can hold more than the host could read in one go unnoticed. */
const PORTION = 1000

async function* readEntries(folder: string): AsyncGenerator<Dirent> {
  yield* await opendir(folder, { bufferSize: PORTION })
}

/** What lies below a folder, but for one name at its top. Links are not followed. */
export async function scanUsage(root: string, skipped: string | null, fuse: number): Promise<Usage> {
  const waiting = [root]
  let [seen, files, bytes] = [0, 0, 0]
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    try {
      for await (const entry of readEntries(folder)) {
        if (folder === root && entry.name === skipped) continue
        if (++seen > fuse) return { files, bytes, tripped: true }
        const place = path.join(folder, entry.name)
        if (entry.isDirectory()) waiting.push(place)
        if (!entry.isFile()) continue
        files++
        bytes += await lstat(place).then(
          ({ size }) => size,
          () => 0, // gone meanwhile
        )
      }
    } catch {
      // It is closed, or gone meanwhile.
    }
  }
  return { files, bytes, tripped: false }
}

export interface LibraryEntry {
  /** Below the root, with "/" between the names. */
  readonly path: string
  readonly kind: 'file' | 'dir'
  readonly bytes: number
}

interface Walk {
  readonly folder: string
  /** How its entries are named before their own names. */
  readonly prefix: string
  readonly recursive: boolean
  /** The names that lead to the last entry of the page before. */
  readonly after: readonly string[]
  /** A folder that can't be read is a failure, and not an empty one. */
  readonly strict: boolean
}

/** The first of a folder's visible entries that are wanted, by their names. */
async function nextEntries(folder: string, isWanted: (name: string) => boolean): Promise<readonly Dirent[]> {
  let found: Dirent[] = []
  const keepFirst = () => {
    found = found.sort((a, b) => (a.name < b.name ? -1 : 1)).slice(0, PORTION)
  }
  for await (const entry of readEntries(folder)) {
    if (!entry.name.startsWith('.') && isWanted(entry.name)) found.push(entry)
    if (found.length === 2 * PORTION) keepFirst()
  }
  keepFirst()
  return found
}

async function* inOrder(folder: string, first: string, strict: boolean): AsyncGenerator<Dirent> {
  try {
    let entries = await nextEntries(folder, (name) => name >= first)
    for (;;) {
      yield* entries
      const last = entries[PORTION - 1]?.name
      if (last === undefined) return
      entries = await nextEntries(folder, (name) => name > last)
    }
  } catch (error) {
    if (strict) throw error
  }
}

/** A folder's entries in a lasting order, each folder before what it holds. */
export async function* walkEntries({ folder, prefix, recursive, after, strict }: Walk): AsyncGenerator<LibraryEntry> {
  const [last, ...below] = after
  for await (const entry of inOrder(folder, last ?? '', strict)) {
    const isDir = entry.isDirectory()
    if (!isDir && !entry.isFile()) continue
    const place = path.join(folder, entry.name)
    const isKnown = entry.name === last
    if (!isKnown) {
      const status = isDir ? undefined : await lstat(place).catch(() => null)
      if (status === null) continue // gone meanwhile
      yield { path: prefix + entry.name, kind: isDir ? 'dir' : 'file', bytes: status?.size ?? 0 }
    }
    if (!isDir || !recursive) continue
    yield* walkEntries({
      ...{ folder: place, prefix: `${prefix}${entry.name}/`, recursive, strict },
      after: isKnown ? below : [],
    })
  }
}
