import { useEffect, useMemo } from 'react'
import { hostBridge } from '../../../host'
import { createPageLogger } from '../../../log'
import { translate } from '../../../texts'
import { confirm } from '../../../ui/confirm'
import { notices } from '../../../ui/notices'
import { isMissing } from '../failures'
import { folderOf, nameOf } from '../paths'
import { followFolder } from '../tree/folderChanges'
import { OpenFile } from './OpenFile'

const log = createPageLogger('renderer/file-browser')

/** The file at a path, as long as the view shows it. */
export function useOpenFile(workdir: string, relPath: string): OpenFile {
  const file = useMemo(() => {
    const name = nameOf(relPath)
    const { stat, readFile, writeFile, unsaved } = hostBridge.fileBrowser
    return new OpenFile(
      { workdir, relPath },
      {
        stat,
        readFile,
        writeFile,
        unsaved,
        isMissing,
        confirmReplace: () =>
          confirm({
            title: translate('ccAgent.workdirBrowse.fileBody.replaceTitle'),
            description: translate('ccAgent.workdirBrowse.fileBody.replaceText', { name }),
            confirmText: translate('ccAgent.workdirBrowse.fileBody.replace'),
            destructive: true,
          }),
        report: (failure, what) => {
          log.warn(`the text of ${relPath} is not on the disk`, failure)
          notices.error(translate(`ccAgent.workdirBrowse.fileBody.${what}Failed`, { name }))
        },
      },
    )
  }, [workdir, relPath])

  useEffect(() => {
    void file.load()
    const stopFollowing = followFolder(workdir, (folders) => {
      if (!folders || folders.includes(folderOf(relPath))) void file.look()
    })
    const keep = () => void file.keep()
    window.addEventListener('pagehide', keep)
    document.addEventListener('visibilitychange', keep)
    return () => {
      keep()
      stopFollowing()
      window.removeEventListener('pagehide', keep)
      document.removeEventListener('visibilitychange', keep)
    }
  }, [file, workdir, relPath])
  return file
}
