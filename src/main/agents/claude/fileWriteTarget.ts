import { lstat, realpath } from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from '../../foundation/errorCode'

const MAX_PARENTS = 64

/** Where a write to this path really ends up, links followed; null when that can't be told. */
export async function resolveClaudeFileWriteTarget(workingDir: string, filePath: string): Promise<string | null> {
  if (!filePath) return null
  const wanted = path.resolve(workingDir, filePath)
  let existing = wanted
  for (let tried = 0; tried <= MAX_PARENTS; tried++) {
    const found = await resolveExisting(existing)
    if (found === null) return null
    if (found !== undefined) return path.join(found, path.relative(existing, wanted))
    const parent = path.dirname(existing)
    if (parent === existing) return null
    existing = parent
  }
  return null
}

/** The real path; undefined when there is nothing, null for a link that leads nowhere and for any other fault. */
async function resolveExisting(file: string): Promise<string | undefined | null> {
  try {
    return await realpath(file)
  } catch (error) {
    if (!isMissing(error)) return null
  }
  return lstat(file).then(
    () => null,
    (error) => (isMissing(error) ? undefined : null),
  )
}

const isMissing = (error: unknown) => ['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')
