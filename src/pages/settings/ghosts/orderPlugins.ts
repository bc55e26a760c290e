/*
 * Sorts plug-ins by giving each a number, where lower stands further up.
 */
import type { GhostUnread } from '@marnu/maker-shared/channels'
import type { InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import type { GhostSuggestions } from '@marnu/maker-shared/ghosts/views'

/** What has news first, then what was used last; the others stay in their order. */
export function orderPlugins(
  plugins: readonly InstalledGhostView[],
  use: Pick<GhostSuggestions, 'recentKeys' | 'newKey'> = { recentKeys: [], newKey: null },
  /** The latest first. */
  unread: readonly Pick<GhostUnread, 'ghostKey'>[] = [],
): readonly InstalledGhostView[] {
  const placeOf = ({ key, retirement }: InstalledGhostView) => {
    if (retirement?.isUnread) return Number.NEGATIVE_INFINITY
    const news = unread.findIndex(({ ghostKey }) => ghostKey === key)
    // Keeps news below -1, the place of the new plug-in: with two entries the first gets -3 and
    // the second -2.
    if (news >= 0) return news - unread.length - 1
    if (key === use.newKey) return -1
    const place = use.recentKeys.indexOf(key)
    return place < 0 ? use.recentKeys.length : place
  }
  // Two unread retirements subtract to NaN, which the zero replaces; the sort is stable, so equals
  // keep their order. toSorted leaves the given array as it was.
  return plugins.toSorted((a, b) => placeOf(a) - placeOf(b) || 0)
}
