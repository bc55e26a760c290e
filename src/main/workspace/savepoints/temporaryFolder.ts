import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { isProcessRunning } from '@marnu/host-files/processes'

const PREFIX = 'marnu-savepoint-'
/** Nobody needs one for so long. */
const MAX_AGE_MS = 60 * 60 * 1000
let isCleaned = false

/** Gives the work a folder that goes with it. The first one also takes away what killed processes have left. */
export async function inTemporaryFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  if (!isCleaned) void removeLeftFolders()
  isCleaned = true
  const folder = await fs.mkdtemp(path.join(os.tmpdir(), `${PREFIX}${process.pid}-`))
  try {
    return await work(folder)
  } finally {
    await fs.rm(folder, { recursive: true, force: true })
  }
}

export async function removeLeftFolders(): Promise<void> {
  const names = await fs.readdir(os.tmpdir()).catch(() => [])
  for (const name of names.filter((one) => one.startsWith(PREFIX))) {
    const folder = path.join(os.tmpdir(), name)
    const owner = Number(/^(\d+)-/.exec(name.slice(PREFIX.length))?.[1])
    // Another process can have got the number meanwhile, and older versions wrote none.
    const changedAt = (await fs.stat(folder).catch(() => undefined))?.mtimeMs ?? 0
    const isLeft = (owner && !isProcessRunning(owner)) || Date.now() - changedAt > MAX_AGE_MS
    // Those of other users stay.
    if (isLeft) await fs.rm(folder, { recursive: true, force: true }).catch(() => undefined)
  }
}
