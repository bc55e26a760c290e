import fs from 'node:fs/promises'
import path from 'node:path'
import { resolveBoundaryPath } from '@marnu/host-files/boundary'
import { FsSafeError } from '@marnu/host-files/fsSafeError'
import { isWithin } from '@marnu/host-files/places'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorCode } from '../../foundation/errorCode'
import { PATH_REFUSED_TEXT, type PathGuard } from '../../foundation/requests'

/** The path within the working directory in its plain form: empty for the directory itself, else with slashes. */
export function assertInsideWorkdir(workdir: string, relPath: string): string {
  if (path.posix.isAbsolute(relPath) || path.win32.isAbsolute(relPath) || /^[a-z]:/i.test(relPath)) {
    throwIpcError('PERMISSION_DENIED', `absolute path not allowed: ${relPath}`)
  }
  const root = path.resolve(workdir)
  const target = path.resolve(root, relPath.replaceAll('\\', '/'))
  if (relPath.includes('\0') || !isWithin(root, target)) {
    throwIpcError('PERMISSION_DENIED', `path escapes workdir: ${relPath}`)
  }
  return path.relative(root, target).split(path.sep).join('/')
}

export type Confinement = ReturnType<typeof createConfinement>

/** Finds the entries of working directories, and refuses what a link or a name would lead to elsewhere. */
export function createConfinement(isPathAllowed: PathGuard) {
  async function confined(workdir: string, relPath: string, target: string): Promise<string> {
    const request = { absolutePath: target, rootPath: workdir, boundaryLabel: 'workdir', skipLexicalRootCheck: true }
    const { canonicalPath, kind } = await resolveBoundaryPath(request).catch((error) => {
      // A link that leads nowhere is as good as missing.
      if (!(error instanceof FsSafeError)) throw error
      if (errorCode(error.cause) === 'ENOENT') throw error.cause
      return throwIpcError('PERMISSION_DENIED', `path escapes workdir: ${relPath}`)
    })
    if (kind === 'missing') await fs.lstat(canonicalPath) // it tells that nothing is there
    if (!isPathAllowed(canonicalPath)) throwIpcError('PERMISSION_DENIED', PATH_REFUSED_TEXT)
    return canonicalPath
  }

  /** Where something that exists really lies, with its links followed. */
  const realPathOf = (workdir: string, relPath: string): Promise<string> =>
    confined(workdir, relPath, path.join(workdir, assertInsideWorkdir(workdir, relPath)))

  /** The place of the entry itself, which may be a link or not exist yet: its real folder with its own name. */
  async function placeOf(workdir: string, relPath: string, atRoot: string): Promise<string> {
    const inside = assertInsideWorkdir(workdir, relPath)
    if (!inside) throwIpcError('INVALID_PARAMS', atRoot)
    const folder = await confined(workdir, relPath, path.join(workdir, path.dirname(inside)))
    const place = path.join(folder, path.basename(inside))
    if (!isPathAllowed(place)) throwIpcError('PERMISSION_DENIED', PATH_REFUSED_TEXT)
    return place
  }

  /** Also refuses a link that leads outside. One that leads nowhere passes. */
  async function ownPlaceOf(workdir: string, relPath: string, atRoot: string): Promise<string> {
    const place = await placeOf(workdir, relPath, atRoot)
    try {
      await confined(workdir, relPath, place)
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error
      await fs.lstat(place)
    }
    return place
  }

  /** The folders that a new entry needs and that aren't there yet. */
  async function makeFoldersAbove(workdir: string, relPath: string): Promise<void> {
    const names = assertInsideWorkdir(workdir, relPath).split('/').slice(0, -1)
    for (const index of names.keys()) {
      const place = await placeOf(workdir, names.slice(0, index + 1).join('/'), 'cannot create at workdir root')
      await fs.mkdir(place).catch((error) => {
        if (errorCode(error) !== 'EEXIST') throw error
      })
    }
  }

  return { realPathOf, placeOf, ownPlaceOf, makeFoldersAbove }
}
