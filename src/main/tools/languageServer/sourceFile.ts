/*
 * Searches a folder tree breadth first for a file ending in .ts, .tsx, .mts or .cts, so that one
 * nearer the top wins. A folder that can't be read counts as empty.
 */
import fs from 'node:fs/promises'
import path from 'node:path'

const MAX_FOLDERS = 200

/** The nearest source file below a folder. */
export async function findSourceFile(folder: string): Promise<string | undefined> {
  const folders = [folder]
  // The list is the queue as well: it grows while the loop reads it, until 200 folders have been
  // looked at.
  for (let index = 0; index < Math.min(folders.length, MAX_FOLDERS); index++) {
    const at = folders[index] ?? folder
    const entries = await fs.readdir(at, { withFileTypes: true }).catch(() => [])
    const source = entries.find((entry) => entry.isFile() && /\.[cm]?tsx?$/i.test(entry.name))
    if (source) return path.join(at, source.name)
    const below = entries.filter(
      (entry) => entry.isDirectory() && !/^(?:\..*|node_modules|dist|build)$/.test(entry.name),
    )
    folders.push(...below.map((entry) => path.join(at, entry.name)))
  }
  return undefined
}
