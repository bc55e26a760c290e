/*
 * Joins the two searches behind one query: names are picked here from a list of all files, and
 * text is searched by the host. The list is read once there is a query and again when the folder
 * changes, while the text search reports through its store. Both services are kept per bridge and
 * shared by the panels that use it. The hook returns names, the state of the list and the state of
 * the text search together.
 */
import { useDeferredValue, useEffect, useMemo, useState } from 'react'
import { bridgeOf, type SessionBridge } from '../../../host'
import { createPageLogger } from '../../../log'
import { useStore } from '../../../ui/useStore'
import { followFolder } from '../tree/folderChanges'
import { FileLists } from './fileList'
import { findNames } from './findNames'
import { type SearchChoices, type TextSearchState, TextSearchStore } from './TextSearchStore'

const MOST_NAMES = 12

const log = createPageLogger('renderer/file-browser')

type Files = SessionBridge['fileBrowser']
interface Searching {
  readonly lists: FileLists
  readonly textSearch: TextSearchStore
}

/**
 * The same bridge must get the same pair back, because a TextSearchStore subscribes to the
 * bridge's events when it is made and holds the running search.
 */
const searches = new Map<Files, Searching>()

/** Each computer lists and searches its own files. */
function searchingOf(files: Files): Searching {
  const searching = searches.get(files) ?? {
    lists: new FileLists(files.listAllFiles, log.warn),
    textSearch: new TextSearchStore(files),
  }
  searches.set(files, searching)
  return searching
}

export interface FileSearch {
  /** The files whose names fit, the likeliest first. */
  readonly names: readonly string[]
  /** Of a very large project only some files are known, and none where they could not be listed. */
  readonly knownFiles: 'all' | 'some' | 'none'
  readonly text: TextSearchState
}

/** Finds files by their names and by what stands in them. */
export function useFileSearch(sessionId: string, workdir: string, query: string, choices: SearchChoices): FileSearch {
  const { fileBrowser } = bridgeOf(sessionId)
  const { textSearch } = searchingOf(fileBrowser)
  // Taken apart so that a new object with the same choices doesn't start the search again.
  const { matchCase, wholeWord, isRegex } = choices
  useEffect(
    () => textSearch.search(workdir, query, { matchCase, wholeWord, isRegex }),
    [textSearch, workdir, query, matchCase, wholeWord, isRegex],
  )
  // An empty query cancels the search and clears the results when the panel goes. As a cleanup of
  // the effect above it would run at each letter, and the last results could not stay in view.
  useEffect(() => () => textSearch.search('', '', { matchCase: false, wholeWord: false, isRegex: false }), [textSearch])
  const { files, known: knownFiles } = useFiles(fileBrowser, workdir, query !== '')
  // The field stays quick in a large project, as the names may lag a little behind the typing.
  const wanted = useDeferredValue(query)
  const names = useMemo(() => findNames(files, wanted, MOST_NAMES), [files, wanted])
  return { names, knownFiles, text: useStore(textSearch) }
}

interface KnownFiles {
  readonly files: readonly string[]
  readonly known: FileSearch['knownFiles']
}

/**
 * 'all' keeps the status line from warning before the first listing has come.
 */
const notRead: KnownFiles = { files: [], known: 'all' }

/** All files of the project, as long as they are needed. */
function useFiles(fileBrowser: Files, workdir: string, isNeeded: boolean): KnownFiles {
  const [files, setFiles] = useState(notRead)
  useEffect(() => {
    // The files stay as they are when the query is emptied, which does no harm to the result:
    // findNames finds nothing for an empty query.
    if (!isNeeded) return
    const { lists } = searchingOf(fileBrowser)
    // A listing can't be stopped, so one that ends after the cleanup is ignored through this flag.
    let isCurrent = true
    const read = async () => {
      const { snap } = await lists.listAllFiles(workdir)
      const { files, truncated, error } = snap
      // 'none' takes both an error and an empty list. After a failure with remembered files the
      // result still counts as 'all', or as 'some' if that list was truncated.
      if (isCurrent) setFiles({ files, known: truncated ? 'some' : error && !files.length ? 'none' : 'all' })
    }
    void read()
    const stop = followFolder(fileBrowser, workdir, () => {
      // Comes before the new read, so that a listing already under way is not remembered as the
      // latest.
      lists.invalidate(workdir)
      void read()
    })
    return () => {
      isCurrent = false
      stop()
    }
  }, [fileBrowser, workdir, isNeeded])
  return files
}
