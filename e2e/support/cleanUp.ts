import fs from 'node:fs'
import path from 'node:path'
import { homesOf } from './host'
import { endLeftovers } from './leftovers'

/** After all tests: a file that was broken off leaves its apps behind, and they would be in the way of its second run. */
export async function teardown(): Promise<void> {
  const homes = homesOf(process.pid)
  await endLeftovers(homes, 0)
  const folder = path.dirname(homes)
  for (const name of fs.readdirSync(folder)) {
    if (!name.startsWith(path.basename(homes))) continue
    fs.rmSync(path.join(folder, name), { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
  }
}
