import type { MarkedSessions } from '@marnu/maker-shared/channels'
import { useEffect } from 'react'
import { hostBridge } from '../host'
import { sessionStore } from '../stores/sessions'
import { isMainWindow } from './boot/isMainWindow'
import { frameState } from './frameState'
import { shownList } from './sidebar/shownList'

/** Tells the host where this window shows that a session wants the user. Of all others it sends a notification. */
export function useMarkedSessions(): void {
  useEffect(() => {
    if (!isMainWindow) return
    let told = ''
    const tell = (marked: MarkedSessions) => {
      if (told === JSON.stringify(marked)) return
      told = JSON.stringify(marked)
      hostBridge.attention.setMarked(marked).catch(() => {}) // a host that is ending
    }
    const look = () => {
      // What a search has found, and the archive, take the place of the list.
      const { query, isArchiveShown } = shownList.getSnapshot()
      const isListShown = frameState.getSnapshot().isSidebarShown && !query && !isArchiveShown
      tell({ isListShown, sessionIds: sessionStore.viewed.getSnapshot() })
    }
    look()
    const stops = [frameState, shownList, sessionStore.viewed].map((store) => store.subscribe(look))
    return () => {
      for (const stop of stops) stop()
      // The settings take the place of everything.
      tell({ isListShown: false, sessionIds: [] })
    }
  }, [])
}
