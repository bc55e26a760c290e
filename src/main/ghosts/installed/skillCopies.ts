/*
 * Compares the kept copies of a plug-in's skills with the hashes that were approved, folder by
 * folder, up to the first that differs. What can't be read is answered as a fault as well, not
 * thrown.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { errorText } from '../../foundation/errorCode'
import { MAX_BYTES, MAX_FILES } from '../packages'
import { hashGhostContent } from '../packages/contentHash'

/** What is wrong with the copies of a plug-in's skills; undefined when they are just what the user has agreed to. */
export async function findSkillFault(
  folder: string,
  approved: Readonly<Record<string, string>>,
): Promise<string | undefined> {
  try {
    for (const [dir, sha256] of Object.entries(approved)) {
      if (hashGhostContent(await readSkill(path.join(folder, dir))) !== sha256) return `${dir} is not what it was`
    }
    return undefined
  } catch (error) {
    return errorText(error)
  }
}

/** All of it, hidden files too. */
async function readSkill(folder: string) {
  const entries = await fs.readdir(folder, { recursive: true, withFileTypes: true })
  // Folders count here as well as files.
  if (entries.length > 2 * MAX_FILES) throw new Error('there are too many files')
  const files: { readonly path: string; readonly bytes: Uint8Array }[] = []
  let left = MAX_BYTES
  for (const entry of entries) {
    if (entry.isDirectory()) continue
    const place = path.join(entry.parentPath, entry.name)
    // `left` is shared by all files of a skill: after one of 10 bytes, the next may have 10 fewer.
    // A link is no regular file, so it gives null and fails below.
    const bytes = entry.isFile() ? await readBoundedFileFollowLinks(place, left) : null
    if (!bytes) throw new Error(`no regular file, or too large: ${place}`)
    left -= bytes.length
    files.push({ path: path.relative(folder, place).replaceAll(path.sep, '/'), bytes })
  }
  return files
}
