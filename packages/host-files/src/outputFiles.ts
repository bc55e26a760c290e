/*
 * Lets a callback write a file into a fresh temporary folder, then copies the result below a root
 * through the pinned writes. The requested path is made relative and resolved first, so one that
 * is refused there fails before the callback runs. The temporary folder goes away whether or not
 * the copy succeeds, and the pinned writes made for the first copy serve the later ones.
 */
import { lstat, mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { openWorkspaceRoot, resolveMutationTarget, validateRelativePath } from './boundary'
import { FsSafeError } from './fsSafeError'
import { createPinnedWrites } from './pinnedWrites'
import { isWithin } from './places'

export interface OutputFileRequest<T> {
  readonly rootDir: string
  /** Below the root: relative to it, or whole. */
  readonly path: string
  readonly maxBytes?: number
  readonly mode?: number
  /** Writes the file to a private place, from which it is copied. */
  readonly write: (temporaryPath: string) => Promise<T>
}

let writes: ReturnType<typeof createPinnedWrites> | undefined

/** Lets somebody who knows nothing of roots write a file below one. */
export async function writeViaSafeOutputPath<T>(
  request: OutputFileRequest<T>,
): Promise<{ readonly path: string; readonly result: T }> {
  const { rootDir, maxBytes, mode, write } = request
  const root = await openWorkspaceRoot(rootDir)
  const relativePath = relativeTo([root.rootDir, root.rootReal], request.path)
  const target = await resolveMutationTarget(root, { relativePath })
  const folder = await mkdtemp(path.join(os.tmpdir(), 'fs-safe-output-'))
  try {
    const sourcePath = path.join(folder, path.basename(target.resolved))
    const result = await write(sourcePath)
    // lstat does not follow a link, so a link left in place of the file is refused here. The
    // identity goes along with the copy, to name the very file that was checked.
    const sourceIdentity = await lstat(sourcePath, { bigint: true })
    if (!sourceIdentity.isFile()) throw new FsSafeError('not-file', 'not a regular file')
    if (sourceIdentity.nlink > 1n) throw new FsSafeError('hardlink', 'hardlinked path not allowed')
    writes ??= createPinnedWrites()
    const parent = path.posix.dirname(target.relativePosix)
    await writes.copyViaPinnedHelper({
      ...{ rootPath: root.rootReal, relativeParentPath: parent, basename: path.posix.basename(target.relativePosix) },
      ...{
        sourcePath,
        sourceIdentity,
        ...(maxBytes !== undefined && { maxBytes }),
        ...(mode !== undefined && { mode }),
      },
    })
    return { path: target.resolved, result }
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

function relativeTo(roots: readonly string[], wanted: string): string {
  const given = wanted.trim()
  if (!given) throw new FsSafeError('invalid-path', 'target path is required')
  if (given.includes('\0')) throw new FsSafeError('invalid-path', 'relative path contains a NUL byte')
  if (!path.isAbsolute(given)) {
    // The check gets the path as given, since normalizing turns `a/../b` into `b` and would hide
    // the dots from it.
    validateRelativePath(given)
    return path.normalize(given)
  }
  // Either spelling of the root may begin an absolute path: with the roots `/w` and `/data/w`,
  // `/data/w/a/b.txt` becomes `a/b.txt`.
  const root = roots.find((one) => isWithin(one, given))
  if (root === undefined) throw new FsSafeError('outside-workspace', 'file is outside workspace root')
  return path.relative(root, given)
}
