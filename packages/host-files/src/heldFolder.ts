import fs, { type BigIntStats } from 'node:fs'
import { type FileHandle, lstat, mkdir, open, realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { ignoreAbsent } from './boundary'
import { errorCode } from './errorCode'
import { FsSafeError } from './fsSafeError'
import { isWithin } from './places'

/** Which file it is, whatever its name. */
export interface FileIdentity {
  readonly dev: bigint
  readonly ino: bigint
}

export const isSameFile = (a: FileIdentity, b: FileIdentity): boolean => a.dev === b.dev && a.ino === b.ino

const NO_FOLLOW = fs.constants.O_NOFOLLOW ?? 0
/** Where an open folder can be used as one, though its path leads elsewhere by now. */
const OPEN_FILES = process.platform === 'linux' ? '/proc/self/fd' : undefined

/** A folder that was looked at, and in which files are written as long as it is the same one. */
export interface HeldFolder {
  /** The path of one of its entries, for the next call. */
  at(name: string): string
  assertSame(): Promise<void>
  sync(): Promise<void>
  close(): Promise<void>
}

export async function holdFolder(rootReal: string, folder: string, openFiles = OPEN_FILES): Promise<HeldFolder> {
  const status = await lstat(folder, { bigint: true }).catch((cause) => {
    if (errorCode(cause) !== 'ENOENT') throw cause
    throw new FsSafeError('not-found', 'directory not found', { cause })
  })
  if (!status.isDirectory()) throw new FsSafeError('not-file', 'directory component must be a directory')
  const handle = openFiles ? await open(folder, fs.constants.O_RDONLY | NO_FOLLOW) : undefined
  const held = handle && openFiles ? path.join(openFiles, String(handle.fd)) : folder
  try {
    const real = await realpath(held)
    if (!isWithin(rootReal, real)) throw new FsSafeError('outside-workspace', 'directory escaped workspace root')
  } catch (error) {
    await handle?.close()
    throw error
  }
  return {
    at: (name) => path.join(held, name),
    async assertSame() {
      if (handle) return // nothing can come in its place
      const now = await lstat(folder, { bigint: true }).catch(ignoreAbsent)
      if (!now || !isSameFile(now, status)) throw new FsSafeError('path-mismatch', 'directory changed during write')
    },
    async sync() {
      if (handle) return handle.sync()
      if (process.platform === 'win32') return // it keeps names by itself
      const opened = await open(folder, 'r')
      await opened.sync().finally(() => opened.close())
    },
    close: async () => handle?.close(),
  }
}

interface FolderRequest {
  readonly rootReal: string
  readonly targetPath: string
  /** Before each folder that is made. */
  readonly beforeComponent?: (folder: string) => void | Promise<void>
  readonly mode?: number
}

/** Makes what is missing of a folder below a root, without going through a link. */
export async function mkdirInsideRoot({ rootReal, targetPath, beforeComponent, mode }: FolderRequest): Promise<void> {
  if (!isWithin(rootReal, targetPath)) {
    throw new FsSafeError('outside-workspace', 'directory is outside workspace root')
  }
  let parent = rootReal
  for (const name of path.relative(rootReal, targetPath).split(path.sep).filter(Boolean)) {
    const next = path.join(parent, name)
    if (!(await lstat(next).catch(ignoreAbsent))?.isDirectory()) {
      const held = await holdFolder(rootReal, parent)
      try {
        await beforeComponent?.(next)
        await held.assertSame()
        await mkdir(held.at(name), mode).catch((error) => {
          if (errorCode(error) !== 'EEXIST') throw error
        })
        const made = await lstat(held.at(name))
        if (!made.isDirectory()) throw new FsSafeError('not-file', 'directory component must be a directory')
        if (!isWithin(rootReal, await realpath(held.at(name)))) {
          throw new FsSafeError('outside-workspace', 'directory escaped workspace root')
        }
        await held.assertSame()
      } finally {
        await held.close()
      }
    }
    parent = next
  }
}

/** The path under which an open file really lies now. */
export async function resolveOpenedFileRealPath(handle: FileHandle, given: string): Promise<string> {
  const identity = await handle.stat({ bigint: true })
  const lists =
    process.platform === 'win32' ? [] : process.platform === 'linux' ? ['/proc/self/fd', '/dev/fd'] : ['/dev/fd']
  for (const list of lists) {
    const found = await realpath(path.join(list, String(handle.fd))).catch(() => undefined) // not every system has it
    if (found && (await isAt(identity, found))) return found
  }
  const named = await realpath(given).catch(ignoreAbsent)
  if (named && (await isAt(identity, named))) return named
  const folder = await realpath(path.dirname(given)).catch(ignoreAbsent)
  const names = folder ? await fs.promises.readdir(folder) : []
  for (const name of names.sort()) {
    const place = path.join(folder ?? '', name)
    const status = await lstat(place, { bigint: true }).catch(ignoreAbsent)
    if (status?.isFile() && isSameFile(status, identity)) return place
  }
  throw new FsSafeError('path-mismatch', 'unable to resolve opened file path')
}

async function isAt(identity: BigIntStats, place: string): Promise<boolean> {
  const found = await stat(place, { bigint: true }).catch(ignoreAbsent)
  return found !== undefined && isSameFile(found, identity)
}
