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
  /** Of a very large project only some files are known, and none where they could not be listed. */
  readonly knownFiles: 'all' | 'some' | 'none'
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
  const { files, known: knownFiles } = useFiles(workdir, query !== '')
  const wanted = useDeferredValue(query)
  const names = useMemo(() => findNames(files, wanted, MOST_NAMES), [files, wanted])
  return { names, knownFiles, text: useStore(textSearch) }
}

interface KnownFiles {
  readonly files: readonly string[]
  readonly known: FileSearch['knownFiles']
}

const notRead: KnownFiles = { files: [], known: 'all' }

/** All files of the project, as long as they are needed. */
function useFiles(workdir: string, isNeeded: boolean): KnownFiles {
  const [files, setFiles] = useState(notRead)
  useEffect(() => {
    if (!isNeeded) return
    let isCurrent = true
    const read = async () => {
      const { snap } = await lists.listAllFiles(workdir)
      const { files, truncated, error } = snap
      if (isCurrent) setFiles({ files, known: truncated ? 'some' : error && !files.length ? 'none' : 'all' })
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
