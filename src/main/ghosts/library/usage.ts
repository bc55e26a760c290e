import type { Dirent } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'

export interface Usage {
  readonly files: number
  readonly bytes: number
  /** There is more than anybody can count in good time. */
  readonly tripped: boolean
}

/** What lies below a folder, but for one name at its top. Links are not followed. */
export async function scanUsage(root: string, skipped: string, fuse: number): Promise<Usage> {
  const waiting = [root]
  let [seen, files, bytes] = [0, 0, 0]
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []) // closed, or gone meanwhile
    for (const entry of entries) {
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

/** A folder's entries in a lasting order, each folder before what it holds. */
export async function* walkEntries({ folder, prefix, recursive, after, strict }: Walk): AsyncGenerator<LibraryEntry> {
  const [last, ...below] = after
  const entries = await readdir(folder, { withFileTypes: true }).catch((error): Dirent[] => {
    if (strict) throw error
    return []
  })
  const visible = entries.filter(({ name }) => !name.startsWith('.') && (last === undefined || name >= last))
  for (const entry of visible.sort((a, b) => (a.name < b.name ? -1 : 1))) {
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
