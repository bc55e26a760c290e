import { randomUUID } from 'node:crypto'
import { open, rename, rm } from 'node:fs/promises'

/**
 * Replaces a file as a whole. Once this resolves, the content is on the disk; its new name is after `syncFolder`.
 * A crash in the middle leaves the old content, and a file that `isUnfinishedWrite` knows.
 */
export async function replaceFileDurably(target: string, content: string | Uint8Array): Promise<void> {
  const temporary = `${target}.${randomUUID()}.tmp`
  try {
    const file = await open(temporary, 'wx', 0o600)
    try {
      await file.writeFile(content)
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(temporary, target)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

/** Makes new and removed names of a folder survive a power cut. */
export async function syncFolder(folder: string): Promise<void> {
  if (process.platform === 'win32') return // it opens no folders, and keeps their names by itself
  const handle = await open(folder, 'r')
  try {
    await handle.sync()
  } finally {
    await handle.close()
  }
}

/** The name of a file that a write has left when its process was killed. */
export const isUnfinishedWrite = (name: string) => /\.[0-9a-f-]{36}\.tmp$/.test(name)
