/*
 * Serves a dialog in which the user browses folders, looks at a path and makes a new folder. Paths
 * are expected to be resolved already: withHome expands "~" and makes a name absolute, and the
 * other functions use what they get as it is. Failures of the disk become FS_BROWSE_FAILED, except
 * that a missing path is a normal answer when it is looked up.
 */
import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { PathStatus, PickerFolder } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorCode, errorText } from '../../foundation/errorCode'

/** The path that a user means, with his home folder in place of "~". */
export const withHome = (name: string) => path.resolve(name.replace(/^~(?=$|[\\/])/, () => os.homedir()))

/** The folders in which the user looks for a working directory. */
export async function listPickerFolder(resolvedPath: string): Promise<PickerFolder> {
  const entries = await fs
    .readdir(resolvedPath, { withFileTypes: true })
    .catch((error) => throwIpcError('FS_BROWSE_FAILED', `list dir failed: ${errorText(error)}`))
  const found = await Promise.all(
    entries.map(async (entry) => {
      const place = path.join(resolvedPath, entry.name)
      if (entry.isDirectory()) return { name: entry.name, kind: 'dir' as const, path: place }
      // An entry describes the link itself, so stat has to follow it to learn what it leads to. A
      // broken link gives null here and drops out of the list.
      const leadsToFolder = entry.isSymbolicLink() && (await fs.stat(place).catch(() => null))?.isDirectory()
      return leadsToFolder ? { name: entry.name, kind: 'symlink' as const, path: place } : null
    }),
  )
  const folders = found.filter((entry) => entry !== null)
  // The dirname of a root is the root itself, as with "/", and then there is no parent to go up
  // to.
  const parent = path.dirname(resolvedPath)
  return {
    resolvedPath,
    entries: folders.sort((a, b) => a.name.localeCompare(b.name, undefined, { numeric: true })),
    parent: parent === resolvedPath ? null : parent,
  }
}

export async function statPickerPath(resolvedPath: string): Promise<PathStatus> {
  try {
    const status = await fs.stat(resolvedPath)
    if (status.isDirectory()) return { kind: 'dir', resolvedPath }
    return { kind: 'file', resolvedPath, mtimeMs: status.mtimeMs, birthtimeMs: status.birthtimeMs }
  } catch (error) {
    // Other errors, such as a folder closed to the user, are thrown, so that they don't pass for a
    // path that is free.
    if (errorCode(error) === 'ENOENT') return { kind: 'missing', resolvedPath }
    return throwIpcError('FS_BROWSE_FAILED', `stat failed: ${errorText(error)}`)
  }
}

export async function makePickerFolder(resolvedPath: string): Promise<{ resolvedPath: string }> {
  // With recursive, missing parents are made too, and a folder that exists already is no error.
  await fs
    .mkdir(resolvedPath, { recursive: true })
    .catch((error) => throwIpcError('FS_BROWSE_FAILED', `mkdir failed: ${errorText(error)}`))
  return { resolvedPath }
}
