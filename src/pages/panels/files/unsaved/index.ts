import { selectedFileOf } from '@marnu/maker-shared/sidebarTabs'
import type { UnsavedWork } from '../../../rightPanels'
import { sessionStore } from '../../../stores/sessions'
import { createOpenFile, shownFile } from '../body/openFiles'
import { nameOf } from '../filePaths'

/** What isn't saved of the file that a tab has open, whether the tab is in front or not. */
export async function unsavedIn(sessionId: string, state: unknown): Promise<UnsavedWork | null> {
  const relPath = selectedFileOf(state)
  const workdir = sessionStore.getSnapshot(sessionId).row?.workingDir
  if (!relPath || !workdir) return null
  const shown = shownFile(workdir, relPath)
  const file = shown ?? createOpenFile(sessionId, workdir, relPath)
  if (!shown) await file.load()
  return file.getSnapshot().isModified ? { name: nameOf(relPath), save: file.save } : null
}
