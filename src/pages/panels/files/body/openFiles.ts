/*
 * Wires an OpenFile to the file calls of its session's bridge, to the translated replace dialog
 * and to the log and notices. It also keeps the set of files on show in this window, which
 * shownFile searches by workdir and path.
 */
import { bridgeOf } from '../../../host'
import { createPageLogger } from '../../../log'
import { translate } from '../../../texts'
import { confirm } from '../../../ui/confirm'
import { notices } from '../../../ui/notices'
import { isMissing } from '../fileFailures'
import { shownName } from '../filePaths'
import { OpenFile } from './OpenFile'

const log = createPageLogger('renderer/file-browser')

/** The files that this window shows now. */
const shown = new Set<OpenFile>()

/**
 * The caller must run the returned function when the view goes, or shownFile goes on finding the
 * file. Files are held by identity, so two objects for one path are separate entries.
 */
export function whileShown(file: OpenFile): () => void {
  shown.add(file)
  return () => shown.delete(file)
}

/** The file as the user sees it now, when it is in sight. */
export const shownFile = (workdir: string, relPath: string): OpenFile | undefined =>
  [...shown].find(({ place }) => place.workdir === workdir && place.relPath === relPath)

export function createOpenFile(sessionId: string, workdir: string, relPath: string): OpenFile {
  const name = shownName(relPath)
  const { stat, readFile, writeFile, unsaved } = bridgeOf(sessionId).fileBrowser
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
          mustBeRead: true,
        }),
      // The value of what is part of the text key, so each value needs its own text ending in
      // Failed.
      report: (failure, what) => {
        log.warn(`the text of ${relPath} is not on the disk`, failure)
        notices.error(translate(`ccAgent.workdirBrowse.fileBody.${what}Failed`, { name }))
      },
    },
  )
}
