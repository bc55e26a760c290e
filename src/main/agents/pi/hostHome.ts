import { randomUUID } from 'node:crypto'
import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { findHomes } from '../pastSessions/agentHomes'
import { readPiGlobalContext } from './globalContext'
import type { PiHome, PiHomeRequest } from './hostFolder'
import { findRecord } from './recordPlace'

/** No process lives longer. */
const OLD_MS = 30 * 24 * 60 * 60_000

/** Runs on the host: makes the folder that one pi process there sees as its whole configuration. */
export async function makePiHome(
  root: string,
  { files, piSessionId, workingDir }: PiHomeRequest,
  environment: Readonly<Record<string, string>>,
): Promise<PiHome> {
  const homes = path.join(root, 'homes')
  const home = path.join(homes, randomUUID())
  await mkdir(home, { recursive: true, mode: 0o700 })
  await removeOld(homes)
  // What the user tells pi on that computer, it is told there by us, too.
  const context = await readPiGlobalContext(findHomes(environment).pi, { warn: () => undefined })
  for (const [name, content] of Object.entries({ ...context, ...files })) {
    await writeFile(path.join(home, path.basename(name)), content, { mode: 0o600 })
  }
  return { home, record: await findRecord(path.join(root, 'sessions'), piSessionId, workingDir) }
}

async function removeOld(homes: string): Promise<void> {
  for (const name of await readdir(homes)) {
    const place = path.join(homes, name)
    if (Date.now() - (await stat(place)).mtimeMs > OLD_MS) await rm(place, { recursive: true, force: true })
  }
}
