/*
 * Keeps track of the file one sidebar tab shows and guards the switch to another. The path lives
 * in the tab's state in the sidebar store, while the visit, the pending question and the opened
 * file live in the hook. Opening first asks about unsaved changes and only then writes the new
 * path.
 */
import { isRecord } from '@marnu/maker-shared/records'
import { type SidebarTab, selectedFileOf } from '@marnu/maker-shared/sidebarTabs'
import { useCallback, useRef, useState } from 'react'
import { sidebarTabs } from '../sidebar'
import type { OpenFile } from './body/OpenFile'
import type { PendingSwitch } from './body/SwitchQuestion'
import type { FileVisit } from './body/TextFile'
import { isWithin } from './filePaths'

/** Which file the tab has open. One with changes is asked before another takes its place. */
export function useOpenPath(sessionId: string, { id, state }: SidebarTab) {
  const openPath = selectedFileOf(state)
  const [visit, setVisit] = useState<(FileVisit & { readonly relPath: string }) | null>(null)
  const [question, setQuestion] = useState<PendingSwitch | null>(null)
  const file = useRef<OpenFile | null>(null)

  // Resolves to true at once when there is no target, the target is already open, or the open file
  // is gone or unmodified. Otherwise the promise stays pending until the question's answer is
  // called.
  const maySwitch = (to: string | null): Promise<boolean> => {
    const current = file.current
    // Another window may have closed it.
    const isOpen = current !== null && current.place.relPath === openPath
    if (to === null || to === openPath || !isOpen || !current.getSnapshot().isModified) return Promise.resolve(true)
    return new Promise((resolve) => {
      const answer = (mayGoAhead: boolean) => {
        setQuestion(null)
        resolve(mayGoAhead)
      }
      setQuestion({ file: current, target: to, answer })
    })
  }
  // Merges into the former state, so that other entries of the tab survive; a state that is no
  // record is replaced.
  const show = (relPath: string | null, tabId = id) =>
    sidebarTabs.updateTabState(sessionId, tabId, (former) => ({
      ...(isRecord(former) ? former : {}),
      selectedFilePath: relPath,
    }))
  return {
    openPath,
    /** Null when another window has led to the file. */
    visit: visit?.relPath === openPath ? visit : null,
    question,
    onOpened: useCallback((opened: OpenFile) => {
      file.current = opened
    }, []),
    async open(relPath: string, next: FileVisit): Promise<boolean> {
      if (!(await maySwitch(relPath))) return false
      setVisit({ ...next, relPath })
      show(relPath)
      return true
    },
    /** Beside this tab, which keeps its file. */
    openInNewTab(relPath: string) {
      sidebarTabs.createTab(sessionId, 'file-browser', { selectedFilePath: relPath })
    },
    keepUnsaved: async () => file.current?.keep(),
    /** What isn't saved is kept, and comes back with the file. */
    close: () => show(null),
    moved(from: string, to: string) {
      if (openPath && isWithin(openPath, from)) file.current?.release()
      for (const tab of sidebarTabs.getSessionTabs(sessionId)?.tabs ?? []) {
        const path = tab.kind === 'file-browser' ? selectedFileOf(tab.state) : null
        // The part behind the moved path stays: from "src" to "lib", "src/a.ts" becomes "lib" plus
        // "/a.ts".
        if (path && isWithin(path, from)) show(to + path.slice(from.length), tab.id)
      }
    },
  }
}
