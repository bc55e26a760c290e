import fs from 'node:fs'
import path from 'node:path'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import { STALE_TEMP_MS } from './limits'
import { maskHome } from './maskHome'

const DAY_MS = 24 * 60 * 60 * 1000

/** Removes what updates have left in the system's temporary folder a week ago or earlier. It never fails. */
export async function sweepStaleUpdateTempDirs(folder: string, now: number, log: Pick<Logger, 'info'>): Promise<void> {
  const names = await fs.promises.readdir(folder).catch(() => []) // unreadable: nothing to do
  let removed = 0
  for (const name of names) {
    if (!/^(?:marnu|tovra)-update/.test(name)) continue
    const entry = path.join(folder, name)
    try {
      const age = now - (await fs.promises.lstat(entry)).mtimeMs
      if (age < STALE_TEMP_MS) continue
      await fs.promises.rm(entry, { recursive: true, force: true })
      log.info(`sweep removed stale ${maskHome(entry)} (age ${Math.floor(age / DAY_MS)}d)`)
      removed++
    } catch (error) {
      log.info('sweep left an entry behind', { error: errorText(error) })
    }
  }
  if (removed) log.info(`sweep cleaned ${removed} stale temp entries`)
}
