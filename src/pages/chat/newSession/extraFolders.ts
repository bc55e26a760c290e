import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { changeNewSessionDraft, type ExtraFolder, newSessionDraft } from '../../stores/newSessionDraft'
import type { Translate } from '../../texts'
import { confirm } from '../../ui/confirm'
import { notices } from '../../ui/notices'

const log = createPageLogger('renderer/extra-folders')
const MAX_EXTRA_FOLDERS = 8

/** Lets the user open one more folder to the next session. Only what they pick in the host's dialog can become writable. */
export async function addExtraFolder(t: Translate, workingDir: string, isWritable: boolean): Promise<void> {
  if (newSessionDraft().getSnapshot().extraFolders.length >= MAX_EXTRA_FOLDERS) {
    notices.info(t('newSession.extra.full', { count: MAX_EXTRA_FOLDERS }))
    return
  }
  const sessionId = newSessionDraft().getSnapshot().sessionId ?? crypto.randomUUID()
  const { path } = await hostBridge.dialog.showOpenDirectory({
    ...(workingDir ? { defaultPath: workingDir } : {}),
    ...(isWritable ? { writableGrantScope: sessionId } : {}),
  })
  if (!path) return
  if (workingDir && contains(workingDir, path)) {
    log.debug('add: silently skipped (subdir of workingDir)', { path, workingDir })
    return
  }
  const isParent = workingDir !== '' && contains(path, workingDir)
  if (isParent && !(await confirmParent(t, path))) return
  const others = newSessionDraft()
    .getSnapshot()
    .extraFolders.filter((folder) => folder.path !== path)
  changeNewSessionDraft({ sessionId, extraFolders: [...others, { path, isWritable }] })
}

const confirmParent = (t: Translate, folder: string) =>
  confirm({
    title: t('newSession.extra.parentTitle'),
    description: t('newSession.extra.parentText', { folder }),
    confirmText: t('newSession.extra.parentConfirm'),
  })

const asPrefix = (path: string) => `${path.replaceAll('\\', '/').replace(/\/+$/, '')}/`
const contains = (folder: string, path: string) => asPrefix(path).startsWith(asPrefix(folder))

/** What the host is asked for. */
export function directoryGrants(folders: readonly ExtraFolder[]) {
  const paths = (isWritable: boolean) =>
    folders.filter((folder) => folder.isWritable === isWritable).map(({ path }) => path)
  const [extraDirs, writableDirs] = [paths(false), paths(true)]
  return { ...(extraDirs.length ? { extraDirs } : {}), ...(writableDirs.length ? { writableDirs } : {}) }
}
