/*
 * Creates, renames and removes entries through the session's file bridge. Failures of the bridge
 * calls are reported to the user here instead of being thrown, so callers only look at the result:
 * a path or null, and for remove a boolean.
 */
import type { FileKind } from '@marnu/maker-shared/channels'
import { useMemo } from 'react'
import { bridgeOf } from '../../../host'
import { translate } from '../../../texts'
import { confirm } from '../../../ui/confirm'
import { reportFailure } from '../fileFailures'
import { folderOf, joinPath, shownName } from '../filePaths'

/** What the tree does to the files of a working directory. Each answers where the entry is now, or null. */
export function useEntryActions(sessionId: string, workdir: string) {
  // The actions keep their identity until the session or the directory changes.
  return useMemo(() => {
    async function attempt(name: string, work: () => Promise<{ readonly relPath: string }>): Promise<string | null> {
      try {
        // The path comes from the host's answer, not from what was asked for.
        return (await work()).relPath
      } catch (failure) {
        reportFailure(failure, name)
        return null
      }
    }
    const { fileBrowser } = bridgeOf(sessionId)
    return {
      create(folder: string, name: string, type: FileKind): Promise<string | null> {
        const entry = { workdir, relPath: joinPath(folder, name) }
        return attempt(name, () =>
          type === 'directory' ? fileBrowser.createFolder(entry) : fileBrowser.createFile(entry),
        )
      },
      rename(relPath: string, name: string): Promise<string | null> {
        const to = joinPath(folderOf(relPath), name)
        return attempt(name, () => fileBrowser.renameEntry({ workdir, from: relPath, to }))
      },
      /** True when the entry is gone. */
      async remove(relPath: string): Promise<boolean> {
        const name = shownName(relPath)
        const isSure = await confirm({
          title: translate('ccAgent.workdirBrowse.remove.title', { name }),
          confirmText: translate('ccAgent.workdirBrowse.treeAction.remove'),
        })
        if (!isSure) return false
        const entry = { workdir, relPath }
        try {
          // A false answer, unlike an error, means that the entry was not removed the ordinary
          // way. The user is then asked a second time, and only a yes sends the call again with
          // forGood.
          if (await fileBrowser.removeEntry(entry)) return true
          const isForGood = await confirm({
            title: translate('ccAgent.workdirBrowse.remove.forGoodTitle', { name }),
            description: translate('ccAgent.workdirBrowse.remove.forGoodText'),
            confirmText: translate('ccAgent.workdirBrowse.remove.forGood'),
            destructive: true,
          })
          return isForGood && (await fileBrowser.removeEntry({ ...entry, forGood: true }))
        } catch (failure) {
          // An error of either removal ends up here, so a failed first attempt does not lead to
          // the second question.
          reportFailure(failure, name)
          return false
        }
      },
    }
  }, [sessionId, workdir])
}
