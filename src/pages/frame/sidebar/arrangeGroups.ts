import { showFailure } from '../../common/tellFailure'
import { arrangement } from './arrangement'
import { pinOfSession, type SessionGroup } from './groupSessions'
import type { TreeItem } from './treeItems'

type GroupItem = TreeItem & { readonly kind: 'group' }

/** What stands beside each other and can change places: projects, pinned projects, or pinned sessions. */
export function neighboursOf(items: readonly TreeItem[], item: TreeItem): readonly TreeItem[] {
  if (item.kind === 'session' && item.group.kind === 'pinned') {
    return items.filter((other) => other.kind === 'session' && other.group.key === item.group.key)
  }
  if (item.kind !== 'group' || item.group.kind !== 'project') return []
  return items.filter(
    (other): other is GroupItem =>
      other.kind === 'group' && other.group.kind === 'project' && other.group.isPinned === item.group.isPinned,
  )
}

/** Puts an item where one of its neighbours is. The others make room. */
export function moveTo(items: readonly TreeItem[], item: TreeItem, place: TreeItem): void {
  const entryOf = (one: TreeItem) => (one.kind === 'session' ? pinOfSession(one.key) : one.key)
  const shown = neighboursOf(items, item).map(entryOf)
  const { pinnedOrder, projectOrder, manualProjectOrder } = arrangement.getSnapshot()
  if (item.kind === 'session' || item.group.isPinned) {
    const order = withMoved([...shown, ...without(pinnedOrder, shown)], entryOf(item), entryOf(place))
    arrangement.changePins({ kind: 'reorder', baseOrder: pinnedOrder, order }).catch(showFailure)
    return
  }
  // A project that shows nothing now keeps its place for later.
  const known =
    projectOrder === 'custom'
      ? [...manualProjectOrder, ...without(shown, manualProjectOrder)]
      : [...shown, ...without(manualProjectOrder, shown)]
  arrangement
    .orderProjects({ projectOrder: 'custom', manualProjectOrder: withMoved(known, item.key, place.key) })
    .catch(showFailure)
}

/** The first time, the user's own order is the one that stands there. */
export function chooseProjectOrder(projectOrder: 'activity' | 'custom', groups: readonly SessionGroup[]): void {
  const { manualProjectOrder } = arrangement.getSnapshot()
  const listed = groups.filter(({ kind }) => kind === 'project').map(({ key }) => key)
  const order = manualProjectOrder.length || projectOrder === 'activity' ? manualProjectOrder : listed
  arrangement.orderProjects({ projectOrder, manualProjectOrder: order }).catch(showFailure)
}

const without = (list: readonly string[], others: readonly string[]) => list.filter((one) => !others.includes(one))

export function withMoved(order: readonly string[], entry: string, to: string): readonly string[] {
  const place = order.indexOf(to)
  return order.filter((other) => other !== entry).toSpliced(place, 0, entry)
}
