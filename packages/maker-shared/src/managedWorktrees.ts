/** Folders at the root of a repository in which the app keeps worktrees of it, one per session. */
export const MANAGED_WORKTREE_DIR_NAMES = ['.marnu-worktrees'] as const

export interface ManagedWorktreePlace {
  /** The repository that the worktree belongs to. */
  readonly baseRepo: string
  readonly name: string
  readonly root: string
  /** What of the path lies below the root, with a leading separator, or empty. */
  readonly below: string
}

/** Reads from the text of a path alone whether it lies in a worktree of the app. */
export function managedWorktreePlace(path: string): ManagedWorktreePlace | undefined {
  const separator = path.includes('\\') ? '\\' : '/'
  const segments = path.split(separator)
  const at = segments.findIndex(
    (segment, index) => index > 0 && MANAGED_WORKTREE_DIR_NAMES.some((name) => name === segment),
  )
  const name = segments[at + 1]
  if (at < 0 || !name) return undefined
  const join = (parts: readonly string[]) => parts.join(separator)
  const base = join(segments.slice(0, at)).replace(/(?<![\\/])[\\/]+$/, '')
  const below = join(segments.slice(at + 2))
  return {
    baseRepo: base === '' || /^[A-Za-z]:$/.test(base) ? `${base}${separator}` : base,
    name,
    root: join(segments.slice(0, at + 2)),
    below: below && separator + below,
  }
}

/** The folder of the user's project that this one stands for: itself, unless it lies in a worktree of the app. */
export function projectFolderOf(path: string): string {
  const place = managedWorktreePlace(path)
  return place ? place.baseRepo.replace(/[\\/]$/, '') + place.below || place.baseRepo : path
}
