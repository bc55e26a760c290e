import { ownerPreference } from '../../stores/ownerPreference'

/** Folders come and go; the longest folded ones are forgotten. */
const MAX_FOLDED = 500

/** The keys of the groups of which only the heading shows. */
export const foldedGroups = ownerPreference('sidebar.foldedGroups', (stored): readonly string[] =>
  Array.isArray(stored) ? stored.filter((key) => typeof key === 'string') : [],
)

export function foldGroup(key: string, isFolded: boolean): void {
  const preference = foldedGroups()
  const others = preference.getSnapshot().filter((other) => other !== key)
  preference.set(isFolded ? [...others, key].slice(-MAX_FOLDED) : others)
}
