import type { Stats } from 'node:fs'
import { lstat, realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from './errorCode'
import { FsSafeError } from './fsSafeError'
import { isWithin, resolveWriteTarget } from './places'

// The one rule on what lies in a folder: by its path, and by where each link on the way really leads.

export interface WorkspaceRoot {
  readonly rootDir: string
  readonly rootReal: string
  readonly rootWithSep: string
}

export async function openWorkspaceRoot(rootDir: string): Promise<WorkspaceRoot> {
  if (rootDir.includes('\0')) throw new FsSafeError('invalid-path', 'root dir contains a NUL byte')
  const absolute = path.resolve(rootDir)
  const rootReal = await realpath(absolute).catch((cause) => {
    throw new FsSafeError('not-found', 'root dir not found', { cause })
  })
  if (!(await stat(rootReal)).isDirectory()) throw new FsSafeError('invalid-path', 'root dir is not a directory')
  return { rootDir: absolute, rootReal, rootWithSep: rootReal.endsWith(path.sep) ? rootReal : rootReal + path.sep }
}

/** Throws for a path that doesn't say plainly that it stays below its root. */
export function validateRelativePath(relativePath: string): void {
  if (relativePath.includes('\0')) throw new FsSafeError('invalid-path', 'relative path contains a NUL byte')
  if (/^(?:\/|\.\.$|\.\.[\\/])/.test(relativePath) || path.isAbsolute(relativePath)) {
    throw new FsSafeError('invalid-path', 'relative path must not escape root')
  }
  if (relativePath.split('/').includes('..')) {
    throw new FsSafeError('invalid-path', "relative path must not contain '..'")
  }
}

export interface UnlinkPolicy {
  /** A link at the end of the path is what is meant, not what it leads to. */
  readonly allowFinalSymlinkForUnlink?: boolean
  readonly allowFinalHardlinkForUnlink?: boolean
}

export interface BoundaryRequest {
  readonly absolutePath: string
  readonly rootPath: string
  /** The root's real path, where it is known. */
  readonly rootCanonicalPath?: string
  /** What the root is called in errors. */
  readonly boundaryLabel: string
  readonly policy?: UnlinkPolicy
  /** The path may name the root's place in another way, as long as it leads there. */
  readonly skipLexicalRootCheck?: boolean
}

export interface BoundaryPath {
  readonly absolutePath: string
  /** With all links followed. */
  readonly canonicalPath: string
  readonly rootPath: string
  readonly rootCanonicalPath: string
  readonly kind: 'file' | 'directory' | 'symlink' | 'missing'
}

/** Where a path below a root really leads. Throws when that is outside, or can't be told. */
export async function resolveBoundaryPath(request: BoundaryRequest): Promise<BoundaryPath> {
  const { boundaryLabel, policy } = request
  const rootPath = path.resolve(request.rootPath)
  const absolutePath = path.resolve(request.absolutePath)
  const rootCanonicalPath = request.rootCanonicalPath ?? (await realpath(rootPath))
  const segments = await segmentsBelow(request, rootPath, absolutePath, rootCanonicalPath)
  const answer = (canonicalPath: string, kind: BoundaryPath['kind']) => ({
    ...{ absolutePath, canonicalPath, rootPath, rootCanonicalPath, kind },
  })
  let at = rootCanonicalPath
  let status: Stats | undefined
  for (const [index, segment] of segments.entries()) {
    const next = path.join(at, segment)
    status = await lstat(next).catch(ignoreAbsent)
    if (!status) return answer(path.join(at, ...segments.slice(index)), 'missing')
    if (!status.isSymbolicLink()) {
      at = next
      continue
    }
    if (index === segments.length - 1 && policy?.allowFinalSymlinkForUnlink) return answer(next, 'symlink')
    // One that leads nowhere yet could lead anywhere once something is written there.
    at = await realpath(next).catch((cause) => {
      throw new FsSafeError('path-alias', `a link within the ${boundaryLabel} leads nowhere`, { cause })
    })
    if (!isWithin(rootCanonicalPath, at)) {
      throw new FsSafeError('path-alias', `a link within the ${boundaryLabel} leads out of it`)
    }
    status = await stat(at)
  }
  return answer(at, !status || status.isDirectory() ? 'directory' : 'file')
}

async function segmentsBelow(request: BoundaryRequest, root: string, target: string, realRoot: string) {
  const { boundaryLabel, skipLexicalRootCheck } = request
  const below = (from: string, to: string) => path.relative(from, to).split(path.sep).filter(Boolean)
  if (isWithin(root, target)) return below(root, target)
  if (skipLexicalRootCheck) {
    // Only its folder is followed at first: it can be a link itself.
    const folder = await resolveWriteTarget(root, path.dirname(target))
    const places = [folder && path.join(folder, path.basename(target)), await resolveWriteTarget(root, target)]
    const real = places.find((place) => place !== undefined && isWithin(realRoot, place))
    if (real !== undefined) return below(realRoot, real)
  }
  throw new FsSafeError('outside-workspace', `path lies outside of the ${boundaryLabel}`)
}

/** What may not be changed, given as whole paths. */
export interface DenyMutationsPolicy {
  readonly paths?: readonly string[]
  /** Folders below which nothing may be changed. */
  readonly prefixes?: readonly string[]
}

export interface MutationRequest {
  readonly relativePath: string
  readonly policy?: UnlinkPolicy
  readonly allowRoot?: boolean
  readonly denyMutations?: DenyMutationsPolicy
  /** Nor a folder that holds such a place. */
  readonly protectDenyMutationAncestors?: boolean
}

export interface MutationTarget {
  readonly rootReal: string
  readonly resolved: string
  readonly relativePosix: string
}

/** The real place of something that is to be written, moved or removed. */
export async function resolveMutationTarget(
  { rootReal, rootWithSep }: WorkspaceRoot,
  { relativePath, policy, allowRoot, denyMutations, protectDenyMutationAncestors = false }: MutationRequest,
): Promise<MutationTarget> {
  validateRelativePath(relativePath)
  const { canonicalPath: resolved } = await resolveBoundaryPath({
    ...{ absolutePath: path.join(rootReal, relativePath), rootPath: rootReal, rootCanonicalPath: rootReal },
    ...{ boundaryLabel: 'root', ...(policy && { policy }) },
  }).catch((cause) => {
    throw new FsSafeError('path-alias', 'path alias escape blocked', { cause })
  })
  const isRoot = resolved === rootReal
  if (isRoot ? !allowRoot : !resolved.startsWith(rootWithSep)) {
    throw new FsSafeError('outside-workspace', 'file is outside workspace root')
  }
  const protectAncestors = protectDenyMutationAncestors && !isRoot
  await assertNotDeniedMutation(resolved, denyMutations, { protectAncestors })
  return { rootReal, resolved, relativePosix: path.relative(rootReal, resolved).split(path.sep).join('/') }
}

export async function assertNotDeniedMutation(
  target: string,
  { paths = [], prefixes = [] }: DenyMutationsPolicy = {},
  { protectAncestors = false } = {},
): Promise<void> {
  if (!paths.length && !prefixes.length) return
  const targets = await formsOf(target)
  const some = async (denied: readonly string[], applies: (target: string, denied: string) => boolean) => {
    const forms = (await Promise.all(denied.map(formsOf))).flat()
    return forms.some((form) => targets.some((one) => applies(one, form)))
  }
  const holds = (one: string, denied: string) => protectAncestors && isWithin(one, denied)
  const isDenied =
    (await some(paths, (one, denied) => one === denied || holds(one, denied))) ||
    (await some(prefixes, (one, denied) => isWithin(denied, one) || holds(one, denied)))
  if (isDenied) throw new FsSafeError('denied-path', 'path is denied by denyMutations policy')
}

/** As it is written, and with its links followed. */
async function formsOf(place: string): Promise<string[]> {
  const named = path.resolve(place)
  return [...new Set([named, (await resolveWriteTarget(path.parse(named).root, named)) ?? named])]
}

/** Answers what would be removed. */
export async function assertSafeToRemove(
  request: Pick<BoundaryRequest, 'absolutePath' | 'rootPath' | 'boundaryLabel' | 'policy'>,
): Promise<BoundaryPath> {
  const found = await resolveBoundaryPath(request)
  const { canonicalPath, rootCanonicalPath, kind } = found
  if (canonicalPath === rootCanonicalPath) throw new FsSafeError('invalid-path', 'the root itself is not removed')
  if (kind !== 'file' || request.policy?.allowFinalHardlinkForUnlink) return found
  if ((await lstat(canonicalPath)).nlink > 1) throw new FsSafeError('hardlink', 'hardlinked path not allowed')
  return found
}

export function ignoreAbsent(error: unknown): undefined {
  if (!['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) throw error
}
