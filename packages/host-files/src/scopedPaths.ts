/*
 * Keeps paths from requests below a root folder. The text of a path is resolved and compared with
 * the root first; only then do the methods that need it look at the disk, where links and the kind
 * of entry count too. `createScopedRoot` binds these steps to one root and label, and
 * `ensureDirectoryWithinAnchor` builds such a scope around the nearest folder it finds. Bad paths
 * mostly come back as refusals, while `assertNoSymlinkTraversal` throws.
 */
import type { Stats } from 'node:fs'
import { lstat, realpath } from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from './errorCode'
import { mkdirInsideRoot } from './heldFolder'
import { isWithin } from './places'

// Paths that an agent names in a request. A refusal is an answer, with a text that names the scope.

export interface Refusal {
  readonly ok: false
  readonly error: string
}
export type ScopedPath = { readonly ok: true; readonly path: string } | Refusal
export type ScopedPaths = { readonly ok: true; readonly paths: readonly string[] } | Refusal

interface ScopedRequest {
  readonly rootDir: string
  readonly requestedPath: string
  /** Taken where the path is empty. */
  readonly defaultFileName?: string
  /** What the root is called, such as "uploads directory (/tmp/uploads)". */
  readonly scopeLabel: string
}

const refusalOf = (scopeLabel: string): Refusal => ({
  ok: false,
  error: `Invalid path: must stay within ${scopeLabel}`,
})

/** By the text alone. */
export function resolveScopedPath({ rootDir, requestedPath, defaultFileName, scopeLabel }: ScopedRequest): ScopedPath {
  // Blanks around the path are dropped, so " " takes the default name. The default goes through
  // the same checks as a requested path.
  const wanted = requestedPath.trim() || defaultFileName
  if (!wanted) return { ok: false, error: 'path is required' }
  const root = path.resolve(rootDir)
  // An absolute path replaces the root here, and is accepted if it lies within it. With the root
  // `/r`, `a/../b` becomes `/r/b`, while `../b` becomes `/b` and is refused.
  const resolved = path.resolve(root, wanted)
  return wanted.includes('\0') || !isWithin(root, resolved) ? refusalOf(scopeLabel) : { ok: true, path: resolved }
}

/** A file that can be written: its folder is there, and nothing else stands in its place. */
export async function resolveWritableScopedPath(request: ScopedRequest): Promise<ScopedPath> {
  const resolved = resolveScopedPath(request)
  if (!resolved.ok) return resolved
  const rootRealPath = await realpath(request.rootDir).catch(() => undefined) // the refusal tells it
  if (rootRealPath === undefined) return refusalOf(request.scopeLabel)
  const parent = path.dirname(resolved.path)
  const isParentFine =
    (await classifyCandidatePath({ candidatePath: parent, expect: 'directory', rootRealPath })) === 'ok'
  // A missing file is fine, since it is about to be written; a missing parent is not, since only
  // 'ok' counts there.
  const file = await classifyCandidatePath({ candidatePath: resolved.path, expect: 'file', rootRealPath })
  return isParentFine && file !== 'invalid' ? resolved : refusalOf(request.scopeLabel)
}

/**
 * Tells what stands at a path now. `rootRealPath` must already be free of links, because it is
 * compared with a real path.
 */
export async function classifyCandidatePath({
  candidatePath,
  expect,
  rootRealPath,
}: {
  readonly candidatePath: string
  readonly expect: 'file' | 'directory'
  readonly rootRealPath: string
}): Promise<'ok' | 'not-found' | 'invalid'> {
  try {
    const status = await lstat(candidatePath)
    // `lstat` doesn't follow a link in the last place, so a link fits neither kind. A file with a
    // second hard link is refused as well: its other name may lie outside the root, and `realpath`
    // wouldn't show that.
    const fits = expect === 'file' ? status.isFile() && status.nlink === 1 : status.isDirectory()
    // Links in the folders above are followed by `lstat`; only the real path shows that they lead
    // out of the root.
    return fits && isWithin(rootRealPath, await realpath(candidatePath)) ? 'ok' : 'invalid'
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? 'not-found' : 'invalid'
  }
}

/** Throws unless all folders from the root down to the target are real ones, as far as they are there. */
export async function assertNoSymlinkTraversal({
  rootDir,
  targetPath,
  scopeLabel,
}: {
  readonly rootDir: string
  readonly targetPath: string
  readonly scopeLabel: string
}): Promise<void> {
  const root = path.resolve(rootDir)
  if (!isWithin(root, path.resolve(targetPath))) throw new Error(refusalOf(scopeLabel).error)
  let at = root
  // Goes down one name at a time, so that a link is found before anything behind it is looked at.
  // The root itself is not looked at: for a target equal to it, the relative path is empty and
  // there are no steps.
  for (const name of path.relative(root, path.resolve(targetPath)).split(path.sep).filter(Boolean)) {
    at = path.join(at, name)
    const status = await statusOf(at)
    // Below a missing name nothing can exist, so the rest needs no look.
    if (!status) return
    if (status.isSymbolicLink()) throw new Error(`Invalid path: must not traverse symlinks within ${scopeLabel}`)
    if (!status.isDirectory()) {
      throw new Error(`Invalid path: existing segment must be a directory within ${scopeLabel}`)
    }
  }
}

/**
 * Only a missing entry becomes undefined. Other errors, such as a denied access, are thrown on, so
 * that they don't pass for a free place.
 */
const statusOf = (place: string): Promise<Stats | undefined> =>
  lstat(place).catch((error) => {
    if (errorCode(error) !== 'ENOENT') throw error
    return undefined
  })

export type ScopedRoot = ReturnType<typeof createScopedRoot>

export function createScopedRoot(rootDir: string, { label }: { readonly label: string }) {
  const requestOf = (requestedPath: string, defaultFileName?: string): ScopedRequest => ({
    ...{ rootDir, requestedPath, scopeLabel: label, ...(defaultFileName && { defaultFileName }) },
  })
  const resolve = (requested: string, { defaultName }: { readonly defaultName?: string } = {}): ScopedPath =>
    resolveScopedPath(requestOf(requested, defaultName))

  // Stops at the first refusal and gives no partial list. The disk is not touched.
  function resolveAll(requested: readonly string[]): ScopedPaths {
    const paths: string[] = []
    for (const one of requested) {
      const resolved = resolve(one)
      if (!resolved.ok) return resolved
      paths.push(resolved.path)
    }
    return { ok: true, paths }
  }

  // All texts are checked before the first look at the disk. Each path must be 'ok' for at least
  // one of the kinds, and one that isn't refuses the whole list.
  async function present(requested: readonly string[], kinds: readonly ('file' | 'directory')[]): Promise<ScopedPaths> {
    const resolved = resolveAll(requested)
    if (!resolved.ok) return resolved
    const rootRealPath = await realpath(rootDir).catch(() => undefined) // the refusal tells it
    if (rootRealPath === undefined) return refusalOf(label)
    for (const candidatePath of resolved.paths) {
      const found = await Promise.all(
        kinds.map((expect) => classifyCandidatePath({ candidatePath, expect, rootRealPath })),
      )
      if (!found.includes('ok')) return refusalOf(label)
    }
    return resolved
  }

  return {
    rootDir,
    label,
    resolve,
    resolveAll,
    /** Each has to be there, as a file or a folder. */
    existing: (requested: readonly string[]) => present(requested, ['file', 'directory']),
    files: (requested: readonly string[]) => present(requested, ['file']),
    writable: (requested: string, { defaultName }: { readonly defaultName?: string } = {}) =>
      resolveWritableScopedPath(requestOf(requested, defaultName)),
    async ensureDir(
      requested: string,
      { defaultName, mode }: { readonly defaultName?: string; readonly mode?: number } = {},
    ): Promise<ScopedPath> {
      const resolved = resolveScopedPath(requestOf(requested, defaultName))
      if (!resolved.ok) return resolved
      try {
        await assertNoSymlinkTraversal({ rootDir, targetPath: resolved.path, scopeLabel: label })
        const rootReal = await realpath(rootDir)
        // The same place, seen from the real root: if `/a` is a link to `/b`, then `/a/x` becomes
        // `/b/x`. The answer still carries the path as it was resolved under `rootDir`.
        const targetPath = path.join(rootReal, path.relative(path.resolve(rootDir), resolved.path))
        await mkdirInsideRoot({ rootReal, targetPath, ...(mode !== undefined && { mode }) })
        return resolved
      } catch (error) {
        // What the steps above throw becomes an answer too, with its own text in place of the
        // general refusal.
        return { ok: false, error: error instanceof Error ? error.message : String(error) }
      }
    },
  }
}

/** Makes a folder below the nearest one that is there. */
export async function ensureDirectoryWithinAnchor(
  place: string,
  { scopeLabel, mode }: { readonly scopeLabel: string; readonly mode?: number },
): Promise<{ readonly ok: true; readonly path: string } | { readonly ok: false; readonly error: Error }> {
  const target = path.resolve(place)
  const refused = (error: string) => ({ ok: false as const, error: new Error(error) })
  let anchor = target
  let status = await statusOf(anchor)
  // Climbs until something is there: for `/h/x/y` with only `/h` present, the anchor is `/h`. The
  // top folder is its own parent, which ends the loop.
  while (!status && path.dirname(anchor) !== anchor) {
    anchor = path.dirname(anchor)
    status = await statusOf(anchor)
  }
  // `statusOf` doesn't follow links, so a link as the nearest entry is refused even if it leads to
  // a folder.
  if (!status?.isDirectory()) return refused(refusalOf(scopeLabel).error)
  if (anchor === target) return { ok: true, path: target }
  const made = await createScopedRoot(anchor, { label: scopeLabel }).ensureDir(target, {
    ...(mode !== undefined && { mode }),
  })
  return made.ok ? made : refused(made.error)
}
