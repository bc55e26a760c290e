import { useSyncExternalStore } from 'react'

/** What every store offers. Snapshots are replaced, never changed in place, so that a view tells a change by identity. */
export interface Readable<Snapshot> {
  subscribe(listener: () => void): () => void
  getSnapshot(): Snapshot
}

/**
 * Reads a part of a store's snapshot and renders again when that part changes. The selector must answer the same
 * identity for the same snapshot: select what is there, derive in the view.
 */
export function useStore<Snapshot, Selected = Snapshot>(
  store: Readable<Snapshot>,
  selector: (snapshot: Snapshot) => Selected = (snapshot) => snapshot as unknown as Selected,
): Selected {
  return useSyncExternalStore(store.subscribe, () => selector(store.getSnapshot()))
}
