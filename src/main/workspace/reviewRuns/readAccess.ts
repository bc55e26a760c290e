import fs from 'node:fs/promises'
import path from 'node:path'
import { isReviewSensitiveCredentialPath } from '../../foundation/sensitivePaths'

/**
 * What a reviewer may read: all below these folders but keys and passwords, links followed. Answers the real path, or
 * null. The folders themselves are the user's choice, whatever they are called.
 */
export function reviewReadAccess(folders: readonly string[]): (absolutePath: string) => Promise<string | null> {
  const realPath = (file: string) => fs.realpath(file).catch(() => null)
  return async (absolutePath) => {
    const [target, ...roots] = await Promise.all([absolutePath, ...folders].map(realPath))
    if (!target) return null
    const isAllowed = (root: string, file: string) => {
      const relative = path.relative(root, file)
      const isInside = !path.isAbsolute(relative) && relative.split(path.sep)[0] !== '..'
      return isInside && !isReviewSensitiveCredentialPath(relative)
    }
    const isNamedSoundly = !isReviewSensitiveCredentialPath(path.basename(absolutePath))
    return isNamedSoundly && roots.some((root) => root && isAllowed(root, target)) ? target : null
  }
}
