import { existsSync as leadsSomewhere, lstatSync, realpathSync } from 'node:fs'
import { lstat, realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from './errorCode'

const MAX_PARENTS = 64

/** Whether a place lies in a folder, or is that folder, by the paths alone. */
export function isWithin(folder: string, place: string): boolean {
  const relative = path.relative(folder, place)
  return !path.isAbsolute(relative) && relative.split(path.sep)[0] !== '..'
}

/**
 * `\\host\share` or `//host/share`. Windows logs in there as soon as somebody looks whether it exists, so nobody may look
 * because a text names it.
 */
export const isNetworkPath = (place: string): boolean => /^[\\/]{2}/.test(place)

/** Also for a link to one. */
export const isFolder = (place: string): Promise<boolean> =>
  stat(place).then(
    (found) => found.isDirectory(),
    () => false,
  )

/** With all links followed; the same place where nothing stands. */
export function realPath(place: string): string {
  try {
    return realpathSync.native(place)
  } catch {
    return place
  }
}

/** The folder and all that it lies in, the nearest first. */
export function withFoldersAbove(folder: string): string[] {
  const above = path.dirname(folder)
  return above === folder ? [folder] : [folder, ...withFoldersAbove(above)]
}

/** The nearest repository around a folder. A linked worktree is one of its own. */
export const findRepository = (folder: string): string | undefined =>
  withFoldersAbove(folder).find((at) => leadsSomewhere(path.join(at, '.git')))

/** Where a tool that writes this path would really write, links followed; nothing where that can't be told. */
export async function resolveWriteTarget(workingDir: string, filePath: string): Promise<string | undefined> {
  if (!filePath) return undefined
  const target = path.resolve(workingDir, filePath)
  let at = target
  for (let step = 0; step <= MAX_PARENTS; step++) {
    try {
      return path.join(await realpath(at), path.relative(at, target))
    } catch (error) {
      if (!isAbsent(error) || (await exists(at)) || path.dirname(at) === at) return undefined
    }
    at = path.dirname(at)
  }
  return undefined
}

/** The same at once, for a judgement that nothing may come in between. */
export function resolveWriteTargetSync(workingDir: string, filePath: string): string | undefined {
  const target = path.resolve(workingDir, filePath)
  let at = target
  for (let step = 0; step <= MAX_PARENTS; step++) {
    try {
      return path.join(realpathSync.native(at), path.relative(at, target))
    } catch (error) {
      if (!isAbsent(error) || existsSync(at) || path.dirname(at) === at) return undefined
    }
    at = path.dirname(at)
  }
  return undefined
}

/** Where such a tool would really write, but only when the path itself doesn't say so. */
export async function findLinkedTarget(workingDir: string, filePath: string): Promise<string | undefined> {
  const named = path.resolve(workingDir, filePath)
  const [target, root] = await Promise.all([named, workingDir].map((at) => resolveWriteTarget(workingDir, at)))
  if (!target || !root || target === named) return undefined
  return path.relative(root, target) === path.relative(workingDir, named) ? undefined : target
}

/** Also true for a link that leads nowhere. */
const exists = (file: string) =>
  lstat(file).then(
    () => true,
    (error) => !isAbsent(error),
  )

function existsSync(file: string): boolean {
  try {
    return lstatSync(file, { throwIfNoEntry: false }) !== undefined
  } catch (error) {
    return !isAbsent(error)
  }
}

const isAbsent = (error: unknown) => ['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')
