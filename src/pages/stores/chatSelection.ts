import { Store } from '../ui/Store'

/** What the chat section shows: a session, or a new one that is being composed. */
export type ChatSelection = { readonly kind: 'new' } | { readonly kind: 'session'; readonly sessionId: string }

class ChatSelectionStore extends Store<ChatSelection | undefined> {
  readonly select = (selection: ChatSelection): void => this.replace(selection)
}

export const chatSelection = new ChatSelectionStore(undefined)

/** Segments of the chat section's addresses, former ones too, that are never the id of a session. */
const reservedSegments = ['new', 'scheduled', 'files', 'boot', 'orca']

/** The selection that an address stands for, or undefined when it leaves the selection as it is. */
export function selectionForPath(path: string): ChatSelection | undefined {
  const [section, first, second, ...rest] = path.split('/').filter(Boolean).map(decodeURIComponent)
  if (section !== 'cc-agent' || !first || rest.length) return undefined
  if (first === 'new' && !second) return { kind: 'new' }
  if (first === 'orca' && second) return { kind: 'session', sessionId: second }
  return second || reservedSegments.includes(first) ? undefined : { kind: 'session', sessionId: first }
}

/** The session to go to when the active one is deleted: the next that stays, else the nearest before it. */
export function sessionAfterDeletion(
  visibleOrder: readonly string[],
  activeId: string,
  deletedIds: ReadonlySet<string>,
): string | undefined {
  const place = visibleOrder.indexOf(activeId)
  const stays = (id: string) => !deletedIds.has(id)
  return visibleOrder.slice(place + 1).find(stays) ?? visibleOrder.slice(0, Math.max(0, place)).findLast(stays)
}
