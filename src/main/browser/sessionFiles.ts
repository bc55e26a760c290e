import { randomUUID } from 'node:crypto'
import { copyFile, mkdir, realpath, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { isFolder, isNetworkPath, isWithin, resolveWriteTarget } from '@marnu/host-files/places'

export interface SessionFolders {
  /** Relative paths begin in the first. */
  readonly folders: readonly string[]
}

/** Every file that an agent gives to a page passes here: it lies in the session's folders, links followed. */
export async function uploadPathOf(wanted: string, { folders }: SessionFolders): Promise<string> {
  const [first = ''] = folders
  const place = path.resolve(first, wanted)
  const refuse = () => new Error(`"${wanted}" is no file in the session's folders`)
  if (!first || isNetworkPath(wanted)) throw refuse()
  const file = await realpath(place).catch(() => Promise.reject(refuse()))
  const roots = await Promise.all(folders.map((folder) => realpath(folder).catch(() => undefined)))
  const isInside = roots.some((root) => root !== undefined && isWithin(root, file))
  if (!isInside || !(await stat(file)).isFile()) throw refuse()
  return file
}

/** Puts a file that a page gave into the session's folder. A folder gets it under its own name. */
export async function saveDownload(
  { path: source, suggestedFilename }: { readonly path: string; readonly suggestedFilename: string },
  wanted: string,
  { folders: [folder] }: SessionFolders,
): Promise<string> {
  if (!wanted.trim()) throw new Error('path is required')
  if (!folder || isNetworkPath(wanted)) throw new Error('This session has no folder to save files in.')
  const named = path.resolve(folder, wanted.trim())
  const isForFolder = /[\\/]$/.test(wanted) || (await isFolder(named))
  const place = await resolveWriteTarget(folder, isForFolder ? path.join(named, suggestedFilename) : named)
  if (place === undefined || !isWithin(await realpath(folder), place)) {
    throw new Error(`"${wanted}" lies outside of the session's folder`)
  }
  await mkdir(path.dirname(place), { recursive: true })
  const beside = path.join(path.dirname(place), `.${randomUUID()}.part`)
  try {
    await copyFile(source, beside)
    await rename(beside, place)
  } finally {
    await rm(beside, { force: true })
  }
  return place
}
