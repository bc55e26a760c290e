/*
 * Keeps the one session file task at hand, either a session to save or a file to open, in a store.
 * Picking a file and dropping one both end in its open method, once a path is known. A new task
 * takes the place of the one before.
 */
import { isSessionFile, SESSION_FILE_ENDINGS } from '@marnu/maker-shared/sessionFiles'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { hostBridge } from '../../host'
import { translate } from '../../texts'
import { Store } from '../../ui/Store'
import { pickOnce } from '../pickOnce'
import { tellFailure } from '../tellFailure'

export type SessionFileTask =
  | { readonly kind: 'save'; readonly sessionId: string; readonly title: string }
  | { readonly kind: 'open'; readonly path: string }

/** The session that is being saved as a file, or the file that is being opened. */
class SessionFileTasks extends Store<SessionFileTask | null> {
  readonly save = (session: Pick<SessionRow, 'id' | 'title'>): void =>
    this.replace({ kind: 'save', sessionId: session.id, title: session.title || translate('sessionList.untitled') })
  readonly open = (path: string): void => this.replace({ kind: 'open', path })
  readonly close = (): void => this.replace(null)
}

export const sessionFiles = new SessionFileTasks(null)

export const pickSessionFile = (): Promise<void> =>
  tellFailure(async () => {
    const extensions = SESSION_FILE_ENDINGS.map((ending) => ending.slice(1))
    const filters = [{ name: translate('sessionFiles.kind'), extensions }]
    const picked = await pickOnce(() => hostBridge.dialog.showOpenFile({ filters }))
    // Without a path the current task stays as it is.
    if (picked.path) sessionFiles.open(picked.path)
  })

/** Of dropped files, those that hold no session. One that does is opened. */
export function openDroppedSession(files: readonly File[]): readonly File[] {
  const file = files.find(({ name }) => isSessionFile(name))
  if (!file) return files
  // Not awaited, because the caller needs the remaining files at once while the path is still
  // being looked up.
  void tellFailure(async () => {
    const path = await hostBridge.getFilePath(file)
    if (path) sessionFiles.open(path)
  })
  // Only the first session file is opened, but none is handed back: of two session files and a
  // picture, just the picture remains.
  return files.filter(({ name }) => !isSessionFile(name))
}
