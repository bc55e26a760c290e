import { onOwnerChange } from '../../stores/appSession'
import { ConversationSearch, type SearchScope, WHOLE_SCOPE } from '../../stores/sessions/ConversationSearch'
import { searchEverywhere } from '../../stores/sessions/searchEverywhere'
import { Store } from '../../ui/Store'
import { frameState } from '../frameState'

interface ShownList {
  /** As it is typed. */
  readonly query: string
  readonly scope: SearchScope
  readonly isArchiveShown: boolean
}

class ShownListStore extends Store<ShownList> {
  readonly change = (change: Partial<ShownList>) => this.replace({ ...this.getSnapshot(), ...change })
}

/** A small window puts the sidebar away with each session that opens. What was looked through is still there after that. */
export const shownList = new ShownListStore({ query: '', scope: WHOLE_SCOPE, isArchiveShown: false })

export const conversationSearch = new ConversationSearch(searchEverywhere)

export function endSearch(): void {
  shownList.change({ query: '', scope: WHOLE_SCOPE })
  void conversationSearch.search('')
}

onOwnerChange(() => {
  endSearch()
  shownList.change({ isArchiveShown: false })
})

/** In the place of the sessions, and of what a search has found among them. */
export function showArchive(): void {
  if (!frameState.getSnapshot().isSidebarShown) frameState.toggleSidebar()
  endSearch()
  shownList.change({ isArchiveShown: true })
}
