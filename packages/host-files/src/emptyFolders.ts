import { rm, rmdir } from 'node:fs/promises'
import path from 'node:path'
import { joinBytes } from './bytePaths'
import { isWithin } from './places'

/** Removes a folder, and those above it within `root`, as long as nothing is in them. */
export async function removeEmptyFolders(folder: string, root: string): Promise<void> {
  for (let at = folder; isWithin(root, at) && path.relative(root, at); at = path.dirname(at)) {
    try {
      await rmdir(at)
    } catch {
      return // something is in it
    }
  }
}

/** Removes a file, and the folders within `root` that nothing is left in. Its name is the one that git gives, as bytes. */
export async function removeFileAndFolders(root: string, name: Uint8Array): Promise<void> {
  const bytes = Buffer.from(name)
  const placeOf = (end: number) => joinBytes(root, bytes.subarray(0, end))
  await rm(placeOf(bytes.length), { force: true })
  for (let end = bytes.lastIndexOf('/'); end > 0; end = bytes.lastIndexOf('/', end - 1)) {
    try {
      await rmdir(placeOf(end))
    } catch {
      return // something is in it
    }
  }
}
