/*
 * Reads files for pages: the first bytes as base64, or a whole text up to a limit. Both readers
 * check the request and then go through withRegularFile, which opens by way of openRegularFile,
 * lends out the handle and closes it. Failures on the file come back as results with success
 * false, not as exceptions. The size is taken from the opened file, and readUpTo copes with a file
 * that has shrunk since.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import type { FileHeader, TextPreview } from '@marnu/maker-shared/channels'
import { errorText } from '../errorCode'
import { PATH_REFUSED_TEXT, type PathGuard } from './pathGuard'

const DEFAULT_HEADER_BYTES = 8192
const MAX_HEADER_BYTES = 65_536
const PREVIEW_LIMIT_MB = 10
const PREVIEW_LIMIT_BYTES = PREVIEW_LIMIT_MB * 1024 * 1024

/** The first bytes of a file, for the recognition of its kind. */
export async function peekFileHeader(request: unknown, isAllowed: PathGuard): Promise<FileHeader> {
  const { filePath, bytes = DEFAULT_HEADER_BYTES } = fieldsOf(request)
  const refuse = (error: string): FileHeader => ({ success: false, error, actualBytes: 0, totalSize: 0 })
  if (typeof filePath !== 'string' || !path.isAbsolute(filePath)) return refuse('Path must be absolute')
  // Text that is no number gives NaN and so 0; -1 gives 0, 2.9 gives 2 and 100,000 gives 65,536.
  const wanted = Math.min(Math.max(Math.floor(Number(bytes)) || 0, 0), MAX_HEADER_BYTES)
  try {
    return await withRegularFile(filePath, isAllowed, async (file, totalSize) => {
      // A small file needs no full buffer: 8192 wanted of a file of 3 bytes allocates 3.
      const length = Math.min(wanted, totalSize)
      if (!length) return { success: true, actualBytes: 0, totalSize }
      const data = await readUpTo(file, length)
      return { success: true, data: data.toString('base64'), actualBytes: data.length, totalSize }
    })
  } catch (error) {
    return refuse(errorText(error))
  }
}

/** A whole text file, if it is small enough to be shown. */
export async function readTextPreview(request: unknown, isAllowed: PathGuard): Promise<TextPreview> {
  const { filePath } = fieldsOf(request)
  // Anything but a string ends as a path that is not absolute and is refused below.
  const target = typeof filePath === 'string' ? toNativePath(filePath) : ''
  const refuse = (reason: TextPreview['reason'], error: string): TextPreview => ({
    success: false,
    error,
    reason,
    size: 0,
    limitMb: PREVIEW_LIMIT_MB,
  })
  if (!path.isAbsolute(target)) return refuse('forbidden', 'Path must be absolute')
  // Asked before the stat, so that a forbidden path is not reported as missing or present.
  if (!isAllowed(target)) return refuse('forbidden', PATH_REFUSED_TEXT)
  try {
    // Only here to tell "not_found" from "read_failed". Any failure of this stat, a lack of rights
    // too, counts as not found.
    await fs.stat(target)
  } catch {
    return refuse('not_found', 'File not found')
  }
  try {
    return await withRegularFile(target, isAllowed, async (file, size): Promise<TextPreview> => {
      // Compared before reading, so an oversized file costs no memory.
      if (size > PREVIEW_LIMIT_BYTES) return { success: false, reason: 'oversize', size, limitMb: PREVIEW_LIMIT_MB }
      const data = (await readUpTo(file, size)).toString('utf8')
      return { success: true, data, size, limitMb: PREVIEW_LIMIT_MB }
    })
  } catch (error) {
    return refuse(error instanceof PathRefused ? 'forbidden' : 'read_failed', errorText(error))
  }
}

/** Shells on Windows spell "C:\work" as "/c/work", "/mnt/c/work" or "/cygdrive/c/work". */
export function toNativePath(name: string, platform: NodeJS.Platform = process.platform): string {
  if (platform !== 'win32') return name
  // The drive must be a single letter followed by a slash or the end: "/c/work" becomes "C:\work",
  // while "/home/x" stays as it is.
  const match = /^\/(?:mnt\/|cygdrive\/)?([a-z])(?:\/(.*))?$/i.exec(name)
  return match ? `${match[1]?.toUpperCase()}:\\${(match[2] ?? '').replaceAll('/', '\\')}` : name
}

/**
 * A class of its own, so that readTextPreview can tell a refusal from a failed read.
 */
export class PathRefused extends Error {
  constructor() {
    super(PATH_REFUSED_TEXT)
  }
}

/**
 * The handle is closed as soon as the promise of "use" settles, so "use" has to await its reads
 * and must not keep the handle.
 */
async function withRegularFile<T>(
  target: string,
  isAllowed: PathGuard,
  use: (file: fs.FileHandle, size: number) => Promise<T>,
): Promise<T> {
  const { file, size } = await openRegularFile(target, isAllowed)
  try {
    return await use(file, size)
  } finally {
    await file.close()
  }
}

/**
 * Opens once and looks at what was really opened, so that a link swapped in meanwhile gains nothing. Who gets the file closes
 * it.
 */
export async function openRegularFile(
  target: string,
  isAllowed: PathGuard,
): Promise<{ readonly file: fs.FileHandle; readonly size: number }> {
  // The name as given is checked first, so a path already refused is not even opened.
  if (!isAllowed(target)) throw new PathRefused()
  // Without blocking: a pipe or a device would otherwise hold the request for ever.
  const file = await fs.open(target, fs.constants.O_RDONLY | (fs.constants.O_NONBLOCK ?? 0))
  try {
    // Both are asked after opening: the handle tells which file is open, the real path where the
    // name leads now.
    const [opened, realPath] = await Promise.all([file.stat({ bigint: true }), fs.realpath(target)])
    const named = await fs.stat(realPath, { bigint: true })
    // The real path must be allowed too, and must name the very file that is open. An inode number
    // is unique only within its device, so both are compared, as bigint because large ones lose
    // digits as a number.
    if (!isAllowed(realPath) || named.ino !== opened.ino || named.dev !== opened.dev) throw new PathRefused()
    if (!opened.isFile()) throw new Error('Not a regular file')
    return { file, size: Number(opened.size) }
  } catch (error) {
    // On an error nobody else receives the handle, so it has to be closed here.
    await file.close()
    throw error
  }
}

/**
 * One read may deliver fewer bytes than asked for, so it goes on until the buffer is full or the
 * file ends. With length 10 and 6 bytes left, a read of 6 is followed by one of 0, and the result
 * has 6 bytes.
 */
export async function readUpTo(file: fs.FileHandle, length: number, start = 0): Promise<Buffer> {
  const buffer = Buffer.alloc(length)
  let filled = 0
  while (filled < length) {
    const { bytesRead } = await file.read(buffer, filled, length - filled, start + filled)
    if (!bytesRead) break
    filled += bytesRead
  }
  // Cuts off the unfilled zeros, which would otherwise pass for content.
  return buffer.subarray(0, filled)
}

function fieldsOf(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
}
