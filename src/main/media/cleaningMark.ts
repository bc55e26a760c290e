import fs from 'node:fs/promises'
import path from 'node:path'
import { MEDIA_STORE_FOLDERS } from '@marnu/maker-shared/mediaAddress'
import { CLEANING_INTERVAL_MS } from './limits'

/**
 * Whether unused media has to be looked for again. The answer true counts as the start of it: what fails then waits for
 * the next time, and doesn't keep the disk busy.
 */
export async function isCleaningDue(userDataDir: string): Promise<boolean> {
  const folder = path.join(userDataDir, MEDIA_STORE_FOLDERS[0])
  const mark = path.join(folder, 'cleaned')
  const marked = await fs.stat(mark).catch(() => null) // never yet
  if (marked && Math.abs(Date.now() - marked.mtimeMs) < CLEANING_INTERVAL_MS) return false
  await fs.mkdir(folder, { recursive: true, mode: 0o700 })
  await fs.writeFile(mark, '')
  return true
}
