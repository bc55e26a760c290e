import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { fingerprintOf, readFiles, writeFiles } from './skillFiles'

/**
 * Puts the skills that come with the app beside the user's, and answers their folder. It is named after its content: an
 * update of the app changes nothing under the hands of an agent, and what somebody has damaged is put right.
 */
export async function placeBuiltInSkills(shipped: string, target: string): Promise<string> {
  const files = await readFiles(shipped)
  const fingerprint = fingerprintOf(files)
  const folder = path.join(target, fingerprint.slice(0, 16))
  const isWhole = await readFiles(folder).then(
    (found) => fingerprintOf(found) === fingerprint,
    () => false, // It isn't there, or holds what nobody shipped.
  )
  if (isWhole) return folder
  const staged = path.join(target, `.new-${randomUUID()}`)
  try {
    await writeFiles(staged, files)
    await fs.rm(folder, { recursive: true, force: true })
    await fs.rename(staged, folder)
  } catch (error) {
    await fs.rm(staged, { recursive: true, force: true })
    throw error
  }
  const former = (await fs.readdir(target)).filter((name) => name !== path.basename(folder))
  for (const name of former) await fs.rm(path.join(target, name), { recursive: true, force: true })
  return folder
}
