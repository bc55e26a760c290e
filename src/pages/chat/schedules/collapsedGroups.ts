import { LocalPreference } from '../../stores/LocalPreference'

/** More are never of use: schedules and their sessions go. */
const MAX_COLLAPSED = 200

/** The keys of the groups that the user has closed. */
export const collapsedGroups = new LocalPreference<readonly string[]>('marnu.schedules.collapsed', (stored) =>
  Array.isArray(stored) ? stored.filter((key) => typeof key === 'string') : [],
)

export function toggleGroup(key: string): void {
  const closed = collapsedGroups.getSnapshot()
  const others = closed.filter((other) => other !== key)
  collapsedGroups.set(others.length < closed.length ? others : [...others, key].slice(-MAX_COLLAPSED))
}
