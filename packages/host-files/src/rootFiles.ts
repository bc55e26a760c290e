/*
 * Reads, writes, appends to and lists files below an opened workspace root. The path of a request
 * is first resolved against the root; the work then goes through an open handle or a held folder,
 * so that a later change of the path can't redirect it. Writes and appends share `inFolderOf`,
 * which makes and holds the parent folder. A whole write continues in `replaceFile` or
 * `createFile` and ends in `verifyWrittenFile`, while an append changes the existing file in
 * place. Handles are closed by the function that opened them, except the one `openFileInRoot`
 * gives to its caller.
 */
import { randomUUID } from 'node:crypto'
import fs, { type BigIntStats, type Stats } from 'node:fs'
import { type FileHandle, lstat, open, readdir, rename, rm, unlink } from 'node:fs/promises'
import path from 'node:path'
import {
  type DenyMutationsPolicy,
  ignoreAbsent,
  type MutationTarget,
  resolveBoundaryPath,
  resolveMutationTarget,
  validateRelativePath,
  type WorkspaceRoot,
} from './boundary'
import { errorCode } from './errorCode'
import { FsSafeError } from './fsSafeError'
import {
  type FileIdentity,
  type HeldFolder,
  holdFolder,
  isSameFile,
  mkdirInsideRoot,
  resolveOpenedFileRealPath,
} from './heldFolder'

// Files below a root that agents name: nothing on the way leads out, also when it is changed meanwhile.

const { O_RDONLY, O_WRONLY, O_RDWR, O_APPEND, O_CREAT } = fs.constants
/**
 * Falls back to 0 where the platform lacks the flag, so it can be combined with others without
 * effect.
 */
const NO_FOLLOW = fs.constants.O_NOFOLLOW ?? 0
/** A pipe would keep its reader waiting. */
const NON_BLOCKING = fs.constants.O_NONBLOCK ?? 0

export interface OpenedFile {
  readonly handle: FileHandle
  readonly realPath: string
  /**
   * Taken right after opening, so the size may be out of date by the time the file is read.
   */
  readonly stat: BigIntStats
}

export interface OpenFileRequest {
  readonly relativePath: string
  /** Links that stay below the root are followed, unless it says otherwise. */
  readonly symlinks?: 'follow-within-root' | 'reject'
  /**
   * Left out, it refuses files with more than one name, as the other name may lie outside the
   * root.
   */
  readonly hardlinks?: 'allow' | 'reject'
}

/** Opens a file to be read. Who gets it closes its handle. */
export async function openFileInRoot(
  { rootReal, rootWithSep }: WorkspaceRoot,
  { relativePath, symlinks, hardlinks }: OpenFileRequest,
): Promise<OpenedFile> {
  validateRelativePath(relativePath)
  const absolutePath = path.join(rootReal, relativePath)
  const { canonicalPath, kind } = await resolveBoundaryPath({
    ...{ absolutePath, rootPath: rootReal, rootCanonicalPath: rootReal, boundaryLabel: 'root' },
  })
  if (kind === 'missing') throw new FsSafeError('not-found', 'file not found')
  // `absolutePath` starts from the real root, so the two differ where a link was followed:
  // `link/file` has become `inner/file`.
  if (symlinks === 'reject' && canonicalPath !== absolutePath) {
    throw new FsSafeError('path-alias', 'symlinked path not allowed')
  }
  // Links in `canonicalPath` are resolved already, so one found at its end now was put there
  // since, and the open fails on it.
  const handle = await open(canonicalPath, O_RDONLY | NO_FOLLOW | NON_BLOCKING).catch((cause) => {
    throw explainOpening(cause)
  })
  try {
    const stat = await handle.stat({ bigint: true })
    if (!stat.isFile()) throw new FsSafeError('not-file', 'not a regular file')
    if (hardlinks !== 'allow' && stat.nlink > 1n) throw new FsSafeError('hardlink', 'hardlinked path not allowed')
    // `NO_FOLLOW` guards only the last part of the path. A folder above could have been exchanged
    // for a link since the path was resolved, so the place is taken from the open file once more.
    const realPath = await resolveOpenedFileRealPath(handle, canonicalPath)
    // The separator at the end matters: `/w/root2/x` begins with `/w/root`, but not with
    // `/w/root/`.
    if (!realPath.startsWith(rootWithSep)) {
      throw new FsSafeError('outside-workspace', 'file is outside workspace root')
    }
    return { handle, realPath, stat }
  } catch (error) {
    // On failure the caller never gets the handle, so nobody else could close it.
    await handle.close()
    throw error
  }
}

/**
 * Translates the codes that have a clear meaning here and gives back others, such as EACCES,
 * unchanged. It returns the error, so callers have to throw it.
 */
function explainOpening(cause: unknown): unknown {
  const code = errorCode(cause)
  if (code === 'ENOENT') return new FsSafeError('not-found', 'file not found', { cause })
  // ELOOP is how Linux and macOS refuse a link under `O_NOFOLLOW`; FreeBSD says EMLINK.
  if (code === 'ELOOP' || code === 'EMLINK') return new FsSafeError('path-alias', 'path changed to a link', { cause })
  if (code === 'ENXIO' || code === 'EISDIR') return new FsSafeError('not-file', 'not a regular file', { cause })
  return cause
}

/**
 * Leaves the handle open for the caller to close. Reading starts at the handle's current position,
 * so a second call would begin where the first one ended.
 */
export async function readOpenedFile({
  opened: { handle, realPath, stat },
  maxBytes = Number.POSITIVE_INFINITY,
}: {
  readonly opened: OpenedFile
  readonly maxBytes?: number
}): Promise<{ readonly buffer: Buffer; readonly realPath: string; readonly stat: BigIntStats }> {
  // Saves reading a file that is known to be too long. The second check is still needed, as the
  // file may have grown since it was opened.
  assertSize(Number(stat.size), maxBytes)
  const buffer = await handle.readFile()
  assertSize(buffer.length, maxBytes)
  return { buffer, realPath, stat }
}

export function assertSize(size: number, maxBytes: number): void {
  // A size equal to the limit passes: with a limit of 10, ten bytes are fine and eleven are not.
  if (size > maxBytes) throw new FsSafeError('too-large', `file exceeds limit of ${maxBytes} bytes (got ${size})`)
}

interface Changing {
  readonly relativePath: string
  /** Permission bits of a new file. */
  readonly mode?: number
  /** Makes missing folders. */
  readonly mkdir?: boolean
  readonly denyMutations?: DenyMutationsPolicy
}

export interface WriteFileRequest extends Changing {
  readonly data: string | Uint8Array
  readonly encoding?: BufferEncoding
  /** Without this an existing file is refused. */
  readonly overwrite?: boolean
}

/** Replaces a file as a whole. */
export async function writeFileInRoot(root: WorkspaceRoot, request: WriteFileRequest): Promise<void> {
  const { data, encoding = 'utf8', denyMutations, relativePath } = request
  const target = await resolveMutationTarget(root, { relativePath, ...(denyMutations && { denyMutations }) })
  await writeTarget(root, target, { ...request, write: (file) => file.writeFile(data, { encoding }) })
}

export interface TargetWrite {
  readonly mode?: number
  readonly mkdir?: boolean
  readonly overwrite?: boolean
  /**
   * Gets an empty file open for writing and leaves closing to the caller. If it throws, the file
   * that was begun is removed.
   */
  readonly write: (file: FileHandle) => Promise<unknown>
}

/** Writes what was resolved already. */
export async function writeTarget(root: WorkspaceRoot, target: MutationTarget, request: TargetWrite): Promise<void> {
  // Both hold when left out: missing folders are made and an existing file is replaced. It takes
  // an explicit `false` to prevent either.
  const { mkdir = true, overwrite = true } = request
  await inFolderOf(root, target, mkdir, async (folder, name) => {
    const write = overwrite ? replaceFile : createFile
    const expectedIdentity = await write(folder, name, request)
    // The identity comes from the handle that was written to, so this tells whether the path leads
    // to that very file and not to one put there since.
    await verifyWrittenFile({ root, targetPath: target.resolved, expectedIdentity })
  })
}

/**
 * Runs `work` with the parent folder held and closes the folder whatever happens. `work` has to go
 * through `folder.at(name)`, because the plain path may lead elsewhere by then.
 */
async function inFolderOf<T>(
  { rootReal }: WorkspaceRoot,
  { resolved }: MutationTarget,
  mkdir: boolean,
  work: (folder: HeldFolder, name: string) => Promise<T>,
): Promise<T> {
  const parent = path.dirname(resolved)
  // Has to come first, since a folder must exist before it can be held.
  if (mkdir) await mkdirInsideRoot({ rootReal, targetPath: parent })
  const folder = await holdFolder(rootReal, parent)
  try {
    return await work(folder, path.basename(resolved))
  } finally {
    await folder.close()
  }
}

/**
 * Fills a temporary file in the same folder and renames it over the name. Readers find the old
 * content or the new but no mixture, and a failure before the rename leaves the old file as it
 * was. The name gets a new inode, so other hard links to the old file keep their content.
 */
async function replaceFile(folder: HeldFolder, name: string, { mode, write }: TargetWrite): Promise<FileIdentity> {
  // A given mode comes first, then the bits of the old file, then 600. A mode of 0 counts as not
  // given.
  const bits = mode || (await modeOf(folder.at(name))) || 0o600
  // At most 141 characters: 100 of the name, a dot, 36 of the UUID and `.tmp`. Uncut, a name near
  // the usual limit of 255 would make this one too long.
  const temporary = `${name.slice(0, 100)}.${randomUUID()}.tmp`
  try {
    const identity = await fill(folder.at(temporary), bits, write)
    // Comes after the filling, which may take long, and right before the rename, so that little
    // time is left for the folder to be exchanged.
    await folder.assertSame()
    await rename(folder.at(temporary), folder.at(name))
    return identity
  } catch (error) {
    // `force`, because the temporary file doesn't exist if opening it was what failed.
    await rm(folder.at(temporary), { force: true })
    throw error
  }
}

/**
 * Writes directly under the final name, because a rename would replace a file that turned up
 * meanwhile. Others can therefore see the file while it is being filled.
 */
async function createFile(folder: HeldFolder, name: string, { mode, write }: TargetWrite): Promise<FileIdentity> {
  await folder.assertSame()
  // `wx` looks and creates in one step: of two writers at the same moment one gets EEXIST, which a
  // separate look beforehand couldn't ensure.
  const file = await open(folder.at(name), 'wx', mode || 0o600).catch((cause) => {
    if (errorCode(cause) !== 'EEXIST') throw cause
    throw new FsSafeError('already-exists', 'file already exists', { cause })
  })
  try {
    await write(file)
    return await file.stat({ bigint: true })
  } catch (error) {
    // Reached only after this call has created the file; one that was there before fails at the
    // open above and is left alone.
    await unlink(folder.at(name)).catch(ignoreAbsent)
    throw error
  } finally {
    await file.close()
  }
}

/** The permission bits of the file that is to be replaced. One that may not be written isn't replaced either. */
async function modeOf(place: string): Promise<number | undefined> {
  const file = await open(place, O_WRONLY | NO_FOLLOW | NON_BLOCKING).catch((cause) => {
    // Only a missing file lets the write go on without old bits. Being refused here, for example
    // by a link, ends the whole replacement.
    if (errorCode(cause) !== 'ENOENT') throw explainOpening(cause)
  })
  if (!file) return undefined
  try {
    const status = await file.stat()
    if (!status.isFile()) throw new FsSafeError('not-file', 'not a regular file')
    return status.mode & 0o777
  } finally {
    await file.close()
  }
}

async function fill(place: string, mode: number, write: TargetWrite['write']): Promise<FileIdentity> {
  // Stays at 600 while it is being filled. The `chmod` afterwards isn't cut by the umask as the
  // mode of an open is: under a umask of 022, 0o666 stays 0o666 and doesn't become 0o644.
  const file = await open(place, 'wx', 0o600)
  try {
    await write(file)
    await file.chmod(mode)
    return await file.stat({ bigint: true })
  } finally {
    await file.close()
  }
}

/** Throws unless the path still names the file that was written. */
export async function verifyWrittenFile({
  root,
  targetPath,
  expectedIdentity,
}: {
  readonly root: WorkspaceRoot
  readonly targetPath: string
  readonly expectedIdentity: FileIdentity
}): Promise<void> {
  const opened = await open(targetPath, O_RDONLY | NO_FOLLOW | NON_BLOCKING).catch((cause) => {
    // Who may write a file needs not be allowed to read it.
    if (errorCode(cause) === 'EACCES') return undefined
    throw new FsSafeError('path-mismatch', 'path changed during write', { cause })
  })
  try {
    // Without a handle the path itself is asked. `lstat` doesn't follow a link at its end, so such
    // a link shows an inode of its own and fails the comparison below.
    const status = opened ? await opened.stat({ bigint: true }) : await lstat(targetPath, { bigint: true })
    if (status.nlink > 1n) throw new FsSafeError('hardlink', 'hardlinked path not allowed')
    if (!isSameFile(status, expectedIdentity)) throw new FsSafeError('path-mismatch', 'path changed during write')
    const real = opened ? await resolveOpenedFileRealPath(opened, targetPath) : await fs.promises.realpath(targetPath)
    // The right inode can still lie in the wrong place, when a folder above it was moved out
    // meanwhile, so its location is checked too.
    if (!real.startsWith(root.rootWithSep)) {
      throw new FsSafeError('outside-workspace', 'file is outside workspace root')
    }
  } finally {
    await opened?.close()
  }
}

export interface AppendFileRequest extends Changing {
  readonly data: string | Uint8Array
  readonly encoding?: BufferEncoding
  /** Begins a line of its own after text that doesn't end in one. */
  readonly prependNewlineIfNeeded?: boolean
}

/**
 * Changes the existing inode, unlike a replacement, so a file with several names would change
 * under each of them. Such a file is refused before a byte is written.
 */
export async function appendFileInRoot(root: WorkspaceRoot, request: AppendFileRequest): Promise<void> {
  const { relativePath, data, encoding, mode, mkdir = true, denyMutations, prependNewlineIfNeeded } = request
  const target = await resolveMutationTarget(root, { relativePath, ...(denyMutations && { denyMutations }) })
  const bytes = typeof data === 'string' ? Buffer.from(data, encoding) : data
  await inFolderOf(root, target, mkdir, async (folder, name) => {
    await folder.assertSame()
    // Has to be asked before the open, which creates the file and would hide that it is new.
    const isNew = !(await lstat(folder.at(name)).catch(ignoreAbsent))
    // Opened for reading too, because `endsInLine` looks at the last byte. `O_APPEND` puts a write
    // at the end of the file as it is at that moment.
    const flags = O_RDWR | O_APPEND | O_CREAT | NO_FOLLOW | NON_BLOCKING
    const file = await open(folder.at(name), flags, mode || 0o600).catch((cause) => {
      throw explainOpening(cause)
    })
    try {
      const status = await file.stat()
      if (!status.isFile()) throw new FsSafeError('not-file', 'not a regular file')
      if (status.nlink > 1) throw new FsSafeError('hardlink', 'hardlinked path not allowed')
      // 10 is the newline. Data that brings its own and an empty file need none added; the test
      // for size also keeps `endsInLine` from reading at position -1. After `a`, the data `b` goes
      // in as `\nb`.
      const needsLine =
        prependNewlineIfNeeded && bytes[0] !== 10 && status.size > 0 && !(await endsInLine(file, status))
      // In one write, so that nobody else's comes in between.
      await file.appendFile(needsLine ? Buffer.concat([Buffer.from('\n'), bytes]) : bytes)
      await file.sync()
    } finally {
      await file.close()
    }
    // Syncing the file covers its content, but a new name is an entry of the folder, which needs a
    // sync of its own to outlast a crash.
    if (isNew) await folder.sync()
  })
}

async function endsInLine(file: FileHandle, { size }: Stats): Promise<boolean> {
  const { buffer } = await file.read(Buffer.alloc(1), 0, 1, size - 1)
  return buffer[0] === 10
}

export interface ListedEntry {
  readonly name: string
  readonly kind: 'file' | 'directory' | 'symlink' | 'other'
  /**
   * For a link this is the size of the link itself, not of what it leads to.
   */
  readonly size: number
  readonly mtimeMs: number
}

/** Sorted by code unit. */
export function listDirectoryInRoot(root: WorkspaceRoot, relativePath: string, withTypes?: false): Promise<string[]>
export function listDirectoryInRoot(root: WorkspaceRoot, relativePath: string, withTypes: true): Promise<ListedEntry[]>
export async function listDirectoryInRoot(
  { rootReal }: WorkspaceRoot,
  relativePath: string,
  withTypes = false,
): Promise<string[] | ListedEntry[]> {
  validateRelativePath(relativePath)
  const { canonicalPath, kind } = await resolveBoundaryPath({
    ...{ absolutePath: path.join(rootReal, relativePath), rootPath: rootReal, rootCanonicalPath: rootReal },
    boundaryLabel: 'root',
  })
  if (kind === 'missing') throw new FsSafeError('not-found', 'directory not found')
  if (kind !== 'directory') throw new FsSafeError('not-file', 'not a directory')
  // Holding the folder keeps the names and their details from the same place, also when its path
  // changes between the two steps.
  const folder = await holdFolder(rootReal, canonicalPath)
  try {
    const names = (await readdir(folder.at('.'))).sort()
    if (!withTypes) return names
    const entries = await Promise.all(
      names.map(async (name) => {
        const status = await lstat(folder.at(name)).catch(ignoreAbsent) // removed meanwhile
        // What has vanished gives an empty array, which `flat` drops: [[a], [], [b]] becomes [a,
        // b]. `Promise.all` keeps the sorted order, whichever `lstat` ends first.
        return status ? [{ name, kind: kindOf(status), size: status.size, mtimeMs: status.mtimeMs }] : []
      }),
    )
    return entries.flat()
  } finally {
    await folder.close()
  }
}

/**
 * Expects the result of `lstat`; with `stat` a link would be told as its target. Pipes, sockets
 * and devices end up as `other`.
 */
const kindOf = (status: Stats): ListedEntry['kind'] =>
  status.isSymbolicLink() ? 'symlink' : status.isDirectory() ? 'directory' : status.isFile() ? 'file' : 'other'
