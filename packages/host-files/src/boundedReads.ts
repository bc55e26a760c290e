import fs from 'node:fs'
import { errorCode } from './errorCode'
import { isWithin } from './places'

// Reads that refuse anything but a regular file of bounded size, so that a planted link, a device, a pipe or a huge
// file is never taken for state.

const NO_FOLLOW = fs.constants.O_NOFOLLOW ?? 0
const NON_BLOCKING = fs.constants.O_NONBLOCK ?? 0

/** The file's bytes, or null when the path is a link, no regular file or too large. A missing path throws ENOENT. */
export function readBoundedFileNoFollowSync(file: string, maxBytes: number): Buffer | null {
  // Without the open flag (Windows) the link has to be seen beforehand.
  if (!NO_FOLLOW && !fs.lstatSync(file).isFile()) return null
  let handle: number
  try {
    handle = fs.openSync(file, fs.constants.O_RDONLY | NO_FOLLOW | NON_BLOCKING)
  } catch (error) {
    const code = errorCode(error)
    // ELOOP and EMLINK name a link, ENXIO a socket.
    if (code === 'ELOOP' || code === 'EMLINK' || code === 'ENXIO') return null
    throw error
  }
  try {
    const status = fs.fstatSync(handle)
    if (!status.isFile() || status.size > maxBytes) return null
    const bytes = Buffer.alloc(status.size)
    let length = 0
    while (length < bytes.length) {
      const read = fs.readSync(handle, bytes, length, bytes.length - length, length)
      if (read === 0) break
      length += read
    }
    return bytes.subarray(0, length)
  } finally {
    fs.closeSync(handle)
  }
}

export interface BoundedReadOptions {
  /** The real path of the file has to lie within this directory. */
  readonly containWithin?: string
  /** Runs between opening and the second look at the file. */
  readonly onOpened?: () => Promise<void>
}

/** Reads through links. Null when it is no regular file, too large or outside the root; throws when it changed meanwhile. */
export async function readBoundedFileFollowLinks(
  file: string,
  maxBytes: number,
  options: BoundedReadOptions = {},
): Promise<Buffer | null> {
  const handle = await fs.promises.open(file, fs.constants.O_RDONLY | NON_BLOCKING)
  try {
    const before = await handle.stat({ bigint: true })
    if (!before.isFile() || before.size > BigInt(maxBytes)) return null
    if (options.containWithin && !(await verifyStillWithinRoot(before, file, options.containWithin))) return null
    await options.onOpened?.()
    const bytes = await readToLength(handle, Number(before.size))
    const after = await handle.stat({ bigint: true })
    const contained = !options.containWithin || (await verifyStillWithinRoot(after, file, options.containWithin))
    if (bytes.length !== Number(before.size) || !sameStableFileState(before, after) || !contained) {
      throw new Error(`the file changed while it was read: ${file}`)
    }
    return bytes
  } finally {
    await handle.close()
  }
}

/** It could not be decided whether an open file lies within its root. */
class BoundedFileReadUncertainError extends Error {
  constructor(file: string, cause: unknown) {
    super(`cannot tell whether the file lies within its root: ${file}`, { cause })
    this.name = 'BoundedFileReadUncertainError'
  }
}

/** Whether the path still names the open file and resolves to a place within the root. */
async function verifyStillWithinRoot(status: fs.BigIntStats, file: string, root: string): Promise<boolean> {
  try {
    const [current, realPath, realRoot] = await Promise.all([
      fs.promises.stat(file, { bigint: true }),
      fs.promises.realpath(file),
      fs.promises.realpath(root),
    ])
    return sameInode(status, current) && isWithin(realRoot, realPath)
  } catch (error) {
    if (['ENOENT', 'ENOTDIR', 'ELOOP'].includes(errorCode(error) ?? '')) return false
    throw new BoundedFileReadUncertainError(file, error)
  }
}

async function readToLength(handle: fs.promises.FileHandle, length: number): Promise<Buffer> {
  const bytes = Buffer.alloc(length)
  let filled = 0
  while (filled < length) {
    const { bytesRead } = await handle.read(bytes, filled, length - filled, filled)
    if (bytesRead === 0) break
    filled += bytesRead
  }
  return bytes.subarray(0, filled)
}

function sameInode(a: fs.BigIntStats, b: fs.BigIntStats): boolean {
  return a.dev === b.dev && a.ino === b.ino
}

function sameStableFileState(a: fs.BigIntStats, b: fs.BigIntStats): boolean {
  return sameInode(a, b) && a.size === b.size && a.mtimeNs === b.mtimeNs && a.ctimeNs === b.ctimeNs
}
