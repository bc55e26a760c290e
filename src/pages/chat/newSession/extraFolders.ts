/*
 * Lets the user give a session folders besides its working one, for reading or for writing.
 * addExtraFolder takes the state from the draft of the new session, has pickExtraFolder open the
 * dialog and check the choice, and stores the result; directoryGrants later turns the stored list
 * into options for creating the session. A writable folder is tied to a session id from the moment
 * it is picked, so that id is planned and kept with the folders.
 */
import { pickOnce } from '../../common/pickOnce'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { changeNewSessionDraft, type ExtraFolder, newSessionDraft } from '../../stores/newSessionDraft'
import type { Translate } from '../../texts'
import { confirm } from '../../ui/confirm'
import { notices } from '../../ui/notices'

const log = createPageLogger('renderer/extra-folders')
/**
 * Checked before the dialog opens: with 8 folders in the list, a ninth can't be picked.
 */
const MAX_EXTRA_FOLDERS = 8

interface Opening {
  readonly workingDir: string
  /** Those that the agent has already. */
  readonly folders: readonly ExtraFolder[]
  readonly isWritable: boolean
  /**
   * The scope of a writable grant. The session must later be created with the same id.
   */
  readonly sessionId: string
}

/** Lets the user pick one more folder for a session. Only what they pick in the host's dialog can become writable. */
export async function pickExtraFolder(
  t: Translate,
  { workingDir, folders, isWritable, sessionId }: Opening,
): Promise<ExtraFolder | undefined> {
  if (folders.length >= MAX_EXTRA_FOLDERS) {
    notices.info(t('newSession.extra.full', { count: MAX_EXTRA_FOLDERS }))
    return undefined
  }
  const { path } = await pickOnce(() =>
    hostBridge.dialog.showOpenDirectory({
      ...(workingDir ? { defaultPath: workingDir } : {}),
      ...(isWritable ? { writableGrantScope: sessionId } : {}),
    }),
  )
  if (!path) return undefined
  // A folder within the working one adds nothing, nor does the working folder itself. The test for
  // an empty workingDir is needed because its prefix would be "/", which every absolute POSIX path
  // starts with.
  if (workingDir && contains(workingDir, path)) {
    log.debug('add: silently skipped (subdir of workingDir)', { path, workingDir })
    return undefined
  }
  // Picking "/work" for a session in "/work/app" opens everything around the project too, so the
  // user has to confirm it.
  const isParent = workingDir !== '' && contains(path, workingDir)
  return isParent && !(await confirmParent(t, path)) ? undefined : { path, isWritable }
}

/** One more folder for the next session. */
export async function addExtraFolder(t: Translate, workingDir: string, isWritable: boolean): Promise<void> {
  const { sessionId = null, extraFolders } = newSessionDraft().getSnapshot()
  // An id that is already planned is used again, so that all writable folders of the draft share
  // one scope. A new one is stored only if a folder was really picked.
  const plannedId = sessionId ?? crypto.randomUUID()
  const picked = await pickExtraFolder(t, { workingDir, folders: extraFolders, isWritable, sessionId: plannedId })
  if (!picked) return
  // The draft is read again, as it may have changed while the dialog was open. A folder picked
  // twice appears once, at the end, with its latest isWritable.
  const others = newSessionDraft()
    .getSnapshot()
    .extraFolders.filter(({ path }) => path !== picked.path)
  changeNewSessionDraft({ sessionId: plannedId, extraFolders: [...others, picked] })
}

const confirmParent = (t: Translate, folder: string) =>
  confirm({
    title: t('newSession.extra.parentTitle'),
    description: t('newSession.extra.parentText', { folder }),
    confirmText: t('newSession.extra.parentConfirm'),
    mustBeRead: true,
  })

/**
 * Makes paths comparable: backslashes become slashes, and exactly one slash ends the path, so
 * "C:\work\" becomes "C:/work/" and "/" stays "/". The closing slash keeps "/work/app" from
 * counting as the parent of "/work/app2".
 */
const asPrefix = (path: string) => `${path.replaceAll('\\', '/').replace(/(?<!\/)\/+$/, '')}/`
const contains = (folder: string, path: string) => asPrefix(path).startsWith(asPrefix(folder))

/** What the host is asked for. */
export function directoryGrants(folders: readonly ExtraFolder[]) {
  const paths = (isWritable: boolean) =>
    folders.filter((folder) => folder.isWritable === isWritable).map(({ path }) => path)
  const [extraDirs, writableDirs] = [paths(false), paths(true)]
  // An empty list is left out entirely rather than sent as an empty array.
  return { ...(extraDirs.length ? { extraDirs } : {}), ...(writableDirs.length ? { writableDirs } : {}) }
}
