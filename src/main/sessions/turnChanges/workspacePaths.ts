import fs from 'node:fs'
import path from 'node:path'
import { errorCode } from '../../foundation/errorCode'

/** The path below the folder with forward slashes, or undefined when it leads elsewhere. */
export function relativeWithin(folder: string, target: string): string | undefined {
  const relative = path.relative(folder, target)
  const isInside = relative !== '' && relative.split(path.sep)[0] !== '..' && !path.isAbsolute(relative)
  return isInside ? relative.split(path.sep).join('/') : undefined
}

/** Whether a path of a patch names a place below the working directory, and nothing else. */
export function isSafeRelativePath(file: string): boolean {
  if (!file || file.includes('\0') || path.isAbsolute(file) || path.win32.isAbsolute(file)) return false
  const segments = file.split(process.platform === 'win32' ? /[\\/]/ : '/')
  return segments.every((segment) => segment !== '' && segment !== '.' && segment !== '..')
}

/** Where a write to this path would land, links followed; undefined when that can't be told. */
export function realTargetOf(target: string): string | undefined {
  for (let at = target; ; at = path.dirname(at)) {
    try {
      return path.join(fs.realpathSync(at), path.relative(at, target))
    } catch (error) {
      // Below a file there is nothing. A link that leads nowhere is there all the same, and would be written through.
      const code = errorCode(error)
      const isAbsent = code === 'ENOTDIR' || (code === 'ENOENT' && !fs.lstatSync(at, { throwIfNoEntry: false }))
      if (!isAbsent || path.dirname(at) === at) return undefined
    }
  }
}

export function isRealTargetInsideWorkspace(folder: string, target: string): boolean {
  const [root, real] = [realTargetOf(folder), realTargetOf(target)]
  return root !== undefined && real !== undefined && relativeWithin(root, real) !== undefined
}

/** The same for every way to write the path of a folder. */
export function workspaceKey(folder: string): string {
  const real = realTargetOf(path.resolve(folder)) ?? path.resolve(folder)
  return process.platform === 'win32' ? real.toLocaleLowerCase('en-US') : real
}
