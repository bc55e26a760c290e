import fs from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from './errorCode'

/** Removes a folder in which programs have worked, or a file. Nothing there is no fault. */
export async function removeTree(folder: string): Promise<void> {
  // A program of the last run of the app may still be writing there.
  const all = { recursive: true, force: true, maxRetries: 5 }
  try {
    await fs.rm(folder, all)
  } catch (error) {
    if (errorCode(error) !== 'EACCES' && errorCode(error) !== 'EPERM') throw error
    await openFolders(folder) // some tools write-protect what they have installed
    await fs.rm(folder, all)
  }
}

/** As far as they are the user's own. */
async function openFolders(folder: string): Promise<void> {
  await fs.chmod(folder, 0o700).catch(() => undefined)
  for (const entry of await fs.readdir(folder, { withFileTypes: true }).catch(() => [])) {
    if (entry.isDirectory()) await openFolders(path.join(folder, entry.name))
  }
}
