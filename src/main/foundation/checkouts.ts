import { isWithin, realPath } from '@marnu/host-files/places'
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'

/**
 * Whether a folder belongs to this checkout of a repository, in whatever way both are written: sessions know their folder as
 * it was chosen, git by its own name. The project's worktrees lie in its main folder, and are checkouts of their own.
 */
export function isInCheckout(checkout: string, folder: string): boolean {
  const [root, place] = [realPath(checkout), realPath(folder)]
  return (
    isWithin(root, place) && (managedWorktreePlace(place)?.root ?? root) === (managedWorktreePlace(root)?.root ?? root)
  )
}
