import { useDeferredValue, useEffect, useMemo, useState } from 'react'
import { hostBridge } from '../../../host'
import { createPageLogger } from '../../../log'
import { useStore } from '../../../ui/useStore'
import { followFolder } from '../tree/folderChanges'
import { FileLists } from './fileList'
import { findNames } from './findNames'
import { type SearchChoices, type TextSearchState, TextSearchStore } from './TextSearchStore'

const MOST_NAMES = 12

const lists = new FileLists(hostBridge.fileBrowser.listAllFiles, createPageLogger('renderer/file-browser').warn)
const textSearch = new TextSearchStore(hostBridge.fileBrowser)

export interface FileSearch {
  /** The files whose names fit, the likeliest first. */
  readonly names: readonly string[]
  readonly text: TextSearchState
}

/** Finds files by their names and by what stands in them. */
export function useFileSearch(workdir: string, query: string, choices: SearchChoices): FileSearch {
  const { matchCase, wholeWord, isRegex } = choices
  useEffect(
    () => textSearch.search(workdir, query, { matchCase, wholeWord, isRegex }),
    [workdir, query, matchCase, wholeWord, isRegex],
  )
  useEffect(() => () => textSearch.search('', '', { matchCase: false, wholeWord: false, isRegex: false }), [])
  const files = useFiles(workdir, query !== '')
  const wanted = useDeferredValue(query)
  const names = useMemo(() => findNames(files, wanted, MOST_NAMES), [files, wanted])
  return { names, text: useStore(textSearch) }
}

const none: readonly string[] = []

/** All files of the project, as long as they are needed. */
function useFiles(workdir: string, isNeeded: boolean): readonly string[] {
  const [files, setFiles] = useState(none)
  useEffect(() => {
    if (!isNeeded) return
    let isCurrent = true
    const read = async () => {
      const { snap } = await lists.listAllFiles(workdir)
      if (isCurrent) setFiles(snap.files)
    }
    void read()
    const stop = followFolder(workdir, () => {
      lists.invalidate(workdir)
      void read()
    })
    return () => {
      isCurrent = false
      stop()
    }
  }, [workdir, isNeeded])
  return files
}
