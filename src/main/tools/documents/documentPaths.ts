/*
 * Settles which file a document tool may touch, and reads it. Each path goes through
 * `resolveDocsPath` first, which turns a step outside the root into a `DocsPathError`. For
 * writing, it is then checked whether the name is taken; for reading, the file is opened, checked
 * through its open handle and read from that same handle, so that a swap in between is noticed.
 */
import { constants } from 'node:fs'
import { type FileHandle, lstat, open, realpath } from 'node:fs/promises'
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
import { PathBoundaryError, resolvePathInsideRoot, type ToolCaller } from '../framework'
import { DocsPathError, FILE_EXISTS_HINT } from './documentErrors'

export function resolveSessionRoot({ workingDir }: ToolCaller): string {
  // Trimmed for the test alone: a blank folder counts as none, and any other is returned as it
  // stands.
  if (workingDir.trim()) return workingDir
  throw new DocsPathError(
    'NO_SESSION_CONTEXT',
    'It is not known in which folder this session works.',
    'This call belongs to no session with a working directory, so there is no place for files. Try it from such a session.',
  )
}

async function resolveDocsPath(root: string, file: string): Promise<string> {
  try {
    return await resolvePathInsideRoot(root, file)
  } catch (error) {
    // Other errors pass through unchanged, as they say nothing about where the path leads.
    if (!(error instanceof PathBoundaryError)) throw error
    const hint = `"${file}" does not lie in the working directory of this session. Use a relative path within it.`
    throw new DocsPathError('PATH_NOT_ALLOWED', error.message, hint)
  }
}

/** Where a document is to be written. */
export async function prepareOutputPath(root: string, file: string, overwrite: boolean): Promise<string> {
  const target = await resolveDocsPath(root, file)
  // `lstat` looks at the name itself, so even a link that leads nowhere counts as taken.
  const isTaken = await lstat(target).then(
    () => true,
    () => false,
  )
  if (isTaken && !overwrite) {
    throw new DocsPathError('FILE_EXISTS', `There is a file already: ${target}`, FILE_EXISTS_HINT)
  }
  return target
}

/** All bytes of a file of the session, which lies in its folder also once it is open. */
export async function readInput(root: string, file: string, maxBytes: number, tooLarge: (size: number) => Error) {
  const target = await resolveDocsPath(root, file)
  const notAFile = () =>
    new DocsPathError(
      'NOT_A_FILE',
      `There is no such file: ${target}`,
      `"${file}" was not found. Make sure that it lies in the working directory of this session, and check its name and ending.`,
    )
  // A link in the folder's place of the file would lead on, and a pipe would never open.
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)
  // Where the platform lacks one of these flags, it adds 0 and changes nothing. A failure to open
  // is reported as a missing file, whatever its cause.
  const handle = await open(target, flags).catch(() => {
    throw notAFile()
  })
  try {
    const stats = await handle.stat()
    if (!stats.isFile()) throw notAFile()
    // This has to come after opening and before reading: from here on the handle stays with one
    // file, whatever happens to the name.
    await requireStillInside(root, target, handle)
    // The first check spares reading a file that is too large. The second one counts the bytes
    // that came, as the file can grow in between.
    if (stats.size > maxBytes) throw tooLarge(stats.size)
    const data = await handle.readFile()
    if (data.length > maxBytes) throw tooLarge(data.length)
    return { data, path: target, extension: path.extname(target).toLowerCase() }
  } finally {
    await handle.close()
  }
}

async function requireStillInside(root: string, target: string, handle: FileHandle): Promise<void> {
  // The real paths show whether the name still leads into the root, and inode and device show
  // whether it still names the file that was opened. A file swapped after `open` keeps its path
  // but differs in its inode.
  const [realRoot, real, opened, named] = await Promise.all([
    realpath(root),
    realpath(target),
    handle.stat(),
    lstat(target),
  ])
  if (isWithin(realRoot, real) && opened.ino === named.ino && opened.dev === named.dev) return
  throw new DocsPathError(
    'PATH_NOT_ALLOWED',
    `The file has changed meanwhile: ${target}`,
    'It was replaced while it was read. Look at it and try again.',
  )
}
