import { createHash } from 'node:crypto'
import type { Stats } from 'node:fs'
import fs from 'node:fs/promises'
import { joinBytes } from '@marnu/host-files/bytePaths'

/** Something below a folder. Its name is kept as bytes, one character each: not every file system insists on text. */
export interface TreeEntry {
  readonly name: string
  readonly kind: 'file' | 'directory' | 'link'
  readonly stats: Stats
  /** Where a link points, as bytes. */
  readonly target?: string
}

export const toBytes = (name: string) => Buffer.from(name, 'latin1')
export const inFolder = (root: string, name: string) => joinBytes(root, toBytes(name))

/**
 * Everything below the folder, each directory before what it holds, without git's own entry at the top. Sockets, pipes
 * and devices hold nothing that could be kept.
 */
export async function listTree(root: string, leftOut: ReadonlySet<string> = new Set()): Promise<TreeEntry[]> {
  const found: TreeEntry[] = []
  const read = async (folder: string) => {
    const names = (await fs.readdir(folder ? inFolder(root, folder) : root, 'buffer')) as unknown as Buffer[]
    const wanted = names
      .map((bytes) => folder + bytes.toString('latin1'))
      .filter((name) => name !== '.git' && !leftOut.has(name))
      .sort()
    const all = await Promise.all(wanted.map(async (name) => ({ name, stats: await fs.lstat(inFolder(root, name)) })))
    for (const { name, stats } of all) {
      if (stats.isFile()) found.push({ name, kind: 'file', stats })
      if (stats.isSymbolicLink()) {
        const target = await fs.readlink(inFolder(root, name), 'buffer')
        found.push({ name, kind: 'link', stats, target: target.toString('latin1') })
      }
      if (stats.isDirectory()) {
        found.push({ name, kind: 'directory', stats })
        await read(`${name}/`)
      }
    }
  }
  await read('')
  return found
}

/** Changes when anything in the tree does, and stays when the whole of it is moved. */
export function stampOf(entries: readonly TreeEntry[]): string {
  const hash = createHash('sha256')
  for (const { name, kind, stats, target } of entries) {
    const content = kind === 'directory' ? [] : [stats.size, stats.mtimeMs, stats.ctimeMs, target]
    hash.update(JSON.stringify([name, kind, stats.mode, ...content]))
  }
  return hash.digest('hex')
}
