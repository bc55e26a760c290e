import fs from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

const CHECK_MS = 150
const LIMIT_MS = 3000

/**
 * Removes what a cancelled download has left of these layers. Only the server itself knows which finished layers its
 * models share, so those stay; it removes them when it starts.
 */
export async function removePartialBlobs(modelsFolder: string, digests: readonly string[]): Promise<void> {
  const folder = path.join(modelsFolder, 'blobs')
  const names = digests.map((digest) => `${digest.replace(':', '-')}-partial`)
  const list = async () => {
    // Another user's server keeps them elsewhere, and cleans up there.
    const files = await fs.readdir(folder).catch(() => [])
    return files.filter((file) => names.some((name) => file === name || file.startsWith(`${name}-`)))
  }
  const snapshot = async () => {
    const files = await list()
    const facts = await Promise.all(
      files.map(async (file) => {
        const { size = 0, mtimeMs = 0 } = (await fs.stat(path.join(folder, file)).catch(() => undefined)) ?? {}
        return `${file} ${size} ${mtimeMs}`
      }),
    )
    return facts.join('|')
  }
  // The server takes a moment to stop writing.
  let last = await snapshot()
  for (let waited = 0; waited < LIMIT_MS; waited += CHECK_MS) {
    await wait(CHECK_MS)
    const now = await snapshot()
    if (now === last) break
    last = now
  }
  for (const file of await list()) await fs.rm(path.join(folder, file), { force: true })
}
