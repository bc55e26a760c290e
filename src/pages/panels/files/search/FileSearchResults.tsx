/*
 * Draws what a file search found as a tree of two levels, with a line above it that tells how the
 * search stands. searchRows flattens the search into rows, CursorList moves through them, and each
 * row is drawn as a file or as a line of text. Opening a row goes to the caller through onOpen,
 * except for the heading of a file, which only folds its lines. Which files are folded is the one
 * state kept here.
 */
import { ChevronRight } from 'lucide-react'
import { type Ref, useMemo, useState } from 'react'
import { CursorList, type CursorListHandle } from '../../../common/list/CursorList'
import { visibleText } from '../../../common/visibleText'
import { useText } from '../../../texts'
import { classNames } from '../../../ui/classNames'
import { folderOf, nameOf, shownName } from '../filePaths'
import { FileIcon } from '../tree/fileIcons'
import styles from './FileSearchResults.module.css'
import { lineSegments } from './lineSegments'
import { type SearchRow, searchRows } from './searchRows'
import type { TextSearchState } from './TextSearchStore'
import type { FileSearch } from './useFileSearch'

interface SearchResultsProps {
  readonly ref?: Ref<CursorListHandle>
  readonly search: FileSearch
  readonly onOpen: (relPath: string, isByKey: boolean, line?: number) => void
}

/** What was found: files by name, and lines of text by file. */
export function SearchResults({ ref, search, onOpen }: SearchResultsProps) {
  const t = useText()
  // Holds the folded files rather than the open ones, so a file that turns up while the search
  // still runs starts open.
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set())
  const rows = useMemo(() => searchRows(search, collapsed), [search, collapsed])
  const toggle = (relPath: string) =>
    setCollapsed((present) => {
      // A new set is needed because React and the memo of the rows compare by identity. Changing
      // the present one would redraw nothing.
      const next = new Set(present)
      // delete answers whether the path was there, so one call both tests and unfolds.
      if (!next.delete(relPath)) next.add(relPath)
      return next
    })
  // A name opens its file without a line, and a match passes its line number along.
  const open = (row: SearchRow, isByKey: boolean) => {
    if (row.kind === 'file') toggle(row.relPath)
    else if (row.kind === 'name') onOpen(row.relPath, isByKey)
    else onOpen(row.relPath, isByKey, row.match.lineNumber)
  }
  return (
    <>
      <StatusLine state={search.text} knownFiles={search.knownFiles} />
      <CursorList
        ref={ref}
        role="tree"
        label={t('ccAgent.workdirBrowse.searchPanel.results')}
        items={rows}
        onOpen={open}
        menu={(row) => [{ label: t('ccAgent.workdirBrowse.treeAction.open'), onSelect: () => open(row, true) }]}
        keys={(row, moveTo) => ({
          // On a line of text this goes up to its file. The key must be spelled exactly as
          // searchRows builds it for rows of kind 'file'.
          ArrowLeft: () => {
            if (row.kind === 'file' && !row.isCollapsed) toggle(row.relPath)
            else if (row.kind === 'match') moveTo(`file ${row.relPath}`)
          },
          ArrowRight: () => row.kind === 'file' && row.isCollapsed && toggle(row.relPath),
        })}
        rowProps={(row) => ({
          role: 'treeitem',
          'aria-level': row.kind === 'match' ? 2 : 1,
          title:
            row.kind === 'match'
              ? t('ccAgent.workdirBrowse.searchPanel.line', { line: row.match.lineNumber })
              : visibleText(row.relPath),
          ...(row.kind === 'file' && { 'aria-expanded': !row.isCollapsed }),
        })}
      >
        {(row) => (row.kind === 'match' ? <MatchLine match={row.match} /> : <FileLine row={row} />)}
      </CursorList>
    </>
  )
}

function FileLine({ row }: { readonly row: Exclude<SearchRow, { kind: 'match' }> }) {
  return (
    <>
      <span className={styles.chevron}>{row.kind === 'file' && <ChevronRight size={12} />}</span>
      <FileIcon name={nameOf(row.relPath)} />
      <span className={styles.name}>{shownName(row.relPath)}</span>
      <span className={styles.folder}>
        <bdi>{visibleText(folderOf(row.relPath))}</bdi>
      </span>
      {row.kind === 'file' && <span className={styles.count}>{row.count}</span>}
    </>
  )
}

/**
 * Only the first segment can be shortened, and only if the line has a match. If the line begins
 * with its match, index 0 is that match and all text after it stays whole.
 */
function MatchLine({ match }: Pick<Extract<SearchRow, { kind: 'match' }>, 'match'>) {
  return (
    <>
      <span className={styles.lineNumber}>{match.lineNumber}</span>
      <code className={styles.line}>
        {lineSegments(match).map(({ type, text, key }, index) =>
          type === 'match' ? (
            <mark key={key}>{text}</mark>
          ) : (
            <span key={key}>{index || !match.submatches.length ? text : shortened(text)}</span>
          ),
        )}
      </code>
    </>
  )
}

/**
 * Text of up to 28 characters stays as it is. Longer text keeps its last 22 (6 - 28 = -22) behind
 * an ellipsis, so 40 characters become 23.
 */
const MOST_BEFORE = 28

/** What stands before the first match must not push it out of sight. */
const shortened = (text: string) => (text.length > MOST_BEFORE ? `…${text.slice(6 - MOST_BEFORE)}` : text)

/**
 * Only the number that the message names. Whether a search was truncated is told by its last
 * event.
 */
const MAX_MATCHES = 2000

interface StatusLineProps extends Pick<FileSearch, 'knownFiles'> {
  readonly state: TextSearchState
}

/**
 * The note on knownFiles follows whichever text is chosen, since the list of names can be
 * incomplete while the text search has ended well.
 */
function StatusLine({ state, knownFiles }: StatusLineProps) {
  const t = useText()
  const { hasQuery, status, totalMatches, totalFiles, errorCode, errorMessage } = state
  // The order of the cases matters. Without a query the state is 'done' with 0 matches, which
  // would otherwise read as a search without results. A running search that already has matches
  // falls through to the summary, whose counts grow with each batch.
  const text = () => {
    if (!hasQuery) return t('ccAgent.workdirBrowse.searchPanel.empty')
    if (status === 'searching' && !totalMatches) return t('ccAgent.workdirBrowse.searchPanel.searching')
    if (status === 'error') {
      if (errorCode === 'RG_UNAVAILABLE') return t('ccAgent.workdirBrowse.searchPanel.rgUnavailable')
      // An empty message counts as none and gives way to the general text.
      return errorMessage || t('ccAgent.workdirBrowse.searchPanel.failed')
    }
    if (status === 'truncated') {
      return t('ccAgent.workdirBrowse.searchPanel.truncated', { max: MAX_MATCHES, files: totalFiles })
    }
    if (status === 'done' && !totalMatches) return t('ccAgent.workdirBrowse.searchPanel.noResults')
    const found = t('ccAgent.workdirBrowse.searchPanel.summary', { count: totalMatches })
    return `${found} ${t('ccAgent.workdirBrowse.searchPanel.inFile', { count: totalFiles })}`
  }
  return (
    <p role="status" className={classNames(styles.status, status === 'error' && styles.error)}>
      {text()}
      {hasQuery && knownFiles !== 'all' && ` · ${t(`ccAgent.workdirBrowse.searchPanel.knownFiles.${knownFiles}`)}`}
    </p>
  )
}
