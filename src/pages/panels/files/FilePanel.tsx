/*
 * Joins a project's file tree, its search and the open file in one panel. A query that isn't empty
 * puts the search results in the place of the tree; `openPath` decides whether a file stands
 * beside that list. Opening from the tree, from the results or by a request from elsewhere runs
 * through `openFile`, which hands over to `useOpenPath` and then unfolds the tree. Focus is moved
 * through refs, and where the target may only be mounted by the state change before it, this waits
 * for the next animation frame.
 */
import type { FileKind } from '@marnu/maker-shared/channels'
import type { SidebarTab } from '@marnu/maker-shared/sidebarTabs'
import { FilePlus, FolderOpen } from 'lucide-react'
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { CursorListHandle } from '../../common/list/CursorList'
import { pathWithin } from '../../common/pathWithin'
import { bridgeOf, hostBridge, sessionPlaces } from '../../host'
import { useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { SplitHandle } from '../../ui/SplitHandle'
import { useStore } from '../../ui/useStore'
import { attachToMessage } from './attachToMessage'
import { FileBody } from './body/FileBody'
import { pictureAddressOf } from './body/OtherFile'
import { SwitchQuestion } from './body/SwitchQuestion'
import styles from './FilePanel.module.css'
import { reportFailure } from './fileFailures'
import { absolutePathOf, isWithin, nameOf } from './filePaths'
import { treeChoices } from './panelMemory'
import { takeRequestedFiles } from './requestedFile'
import { SearchResults } from './search/FileSearchResults'
import { SearchBar, type SearchBarHandle } from './search/SearchBar'
import type { SearchChoices } from './search/TextSearchStore'
import { useFileSearch } from './search/useFileSearch'
import { FileTree, type FileTreeHandle } from './tree/FileTree'
import { TreeMenu } from './tree/TreeMenu'
import { useFileTree } from './tree/treeStores'
import { useOpenPath } from './useOpenPath'
import { usePanelWidth } from './usePanelWidth'

interface FilePanelProps {
  readonly sessionId: string
  readonly tab: SidebarTab
  /**
   * Paths in the panel are relative to this folder. They are made absolute only for an attachment,
   * and a requested path outside of it isn't opened.
   */
  readonly workdir: string
}

/** As the styles have it. */
const SIDE_BY_SIDE_WIDTH = 520

const anyText: SearchChoices = { matchCase: false, wholeWord: false, isRegex: false }

/** The tree or what was searched for, and beside it the file that is open. In a narrow place one of them at a time. */
export function FilePanel({ sessionId, tab, workdir }: FilePanelProps) {
  const t = useText()
  const { showIgnored, docMode } = useStore(treeChoices)
  const remoteHostId = useSession(sessionId, ({ row }) => row?.remoteHostId)
  const { store, tree } = useFileTree(sessionId, {
    workdir,
    remoteHostId: remoteHostId ?? null,
    deviceId: sessionPlaces.deviceOf(sessionId) ?? null,
    hideIgnored: !showIgnored,
    hideMetaFiles: true,
    docMode,
  })
  const panel = useRef<HTMLElement>(null)
  const fileTree = useRef<FileTreeHandle>(null)
  const results = useRef<CursorListHandle>(null)
  const searchBar = useRef<SearchBarHandle>(null)
  const width = usePanelWidth(sessionId, panel)
  const [query, setQuery] = useState('')
  const [choices, setChoices] = useState(anyText)
  const search = useFileSearch(sessionId, workdir, query, choices)
  // `openPath` is null while no file is open. `question`, when there is one, is asked at the end
  // of the panel.
  const { openPath, visit, open, openInNewTab, close, moved, question, onOpened, keepUnsaved } = useOpenPath(
    sessionId,
    tab,
  )

  const openFile = (relPath: string, isByKey: boolean, line?: number) => {
    // A list that the file covers can't keep the focus.
    const takesFocus = isByKey || (panel.current?.clientWidth ?? 0) < SIDE_BY_SIDE_WIDTH
    // At a width of 480 a click moves the focus into the file, at 800 it stays in the list; a key
    // moves it at either width. The tree unfolds only once `open` has resolved to true, so a
    // switch that didn't come about leaves it alone.
    void open(relPath, { line, takesFocus }).then((isOpen) => (isOpen ? store.expandToPath(relPath) : undefined))
  }
  // An effect event sees the current `workdir` and `openFile`, though the effect that uses it runs
  // only on mount. The result tells the caller whether the path belongs to this project. It opens
  // as if by key, so that the file gets the focus at any width.
  const showRequested = useEffectEvent((path: string, line?: number) => {
    const relPath = pathWithin(path, workdir)
    if (relPath !== undefined) openFile(relPath, true, line)
    return relPath !== undefined
  })
  useEffect(() => takeRequestedFiles((path, line) => showRequested(path, line)), [])
  // Only one of the two lists is mounted, and the query tells which. When the tree has failed to
  // load, neither may be there, and the focus call does nothing.
  const closeFile = () => {
    close()
    // Where the list was covered, it is there again only now.
    requestAnimationFrame(() => (query ? results.current?.focus() : fileTree.current?.focus()))
  }
  // `list` prefers results to the tree, so the query has to go first; until the tree is mounted
  // again its ref is null and the call would be lost.
  const create = (type: FileKind) => {
    setQuery('')
    // The tree may have to come back for it.
    requestAnimationFrame(() => fileTree.current?.create(type))
  }
  // A file can be dropped on another conversation, whose draft then gets it, while the file itself
  // is still looked up in this session. `attachToMessage` reports its own failures, so the catch
  // is mainly for `stat`, such as when the file has gone.
  const attach = async (relPath: string, draftId = sessionId) => {
    try {
      const { mtimeMs } = await bridgeOf(sessionId).fileBrowser.stat({ workdir, relPath })
      const path = absolutePathOf(workdir, relPath)
      await attachToMessage(draftId, path, pictureAddressOf(sessionId, path, mtimeMs))
    } catch (failure) {
      reportFailure(failure, nameOf(relPath))
    }
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const isCommand = hostBridge.platform === 'darwin' ? event.metaKey : event.ctrlKey
    // With Shift held the key arrives as "F", hence the lower case.
    if (isCommand && event.shiftKey && event.key.toLowerCase() === 'f') {
      event.preventDefault()
      searchBar.current?.focus()
    }
    // Outside of the panel the key would stop the agent.
    if (event.key === 'Escape') event.preventDefault()
  }
  // A list that hasn't come yet looks the same here as one with no entries. Without the check for
  // loading, the offer to create a file would show before the tree is known.
  const isEmpty = !tree.initialLoading && !tree.loadError && !tree.entries.get('')?.length

  // The order matters: a query shows its results even if the tree couldn't be loaded, and a
  // failure comes before the tree, which would have nothing to draw.
  const list = () => {
    if (query) return <SearchResults ref={results} search={search} onOpen={openFile} />
    if (tree.loadError) {
      // Loading again doesn't make a device newer, so this failure gets no refresh button.
      const isTooOld = tree.loadError === 'device-too-old'
      return (
        <EmptyState
          compact
          title={t(isTooOld ? 'rightSidebar.fileBrowser.deviceTooOld' : 'rightSidebar.fileBrowser.loadFailed')}
          text={workdir}
          actions={
            !isTooOld && (
              <Button onClick={() => void store.refresh()}>{t('ccAgent.workdirBrowse.treeAction.refresh')}</Button>
            )
          }
        />
      )
    }
    // When a folder is removed, a file open from within it closes too: with `src/a.ts` open,
    // removing `src` closes it. A rename goes to `moved` instead, so that the open path can
    // follow.
    return (
      <FileTree
        ref={fileTree}
        sessionId={sessionId}
        workdir={workdir}
        store={store}
        tree={tree}
        empty={
          isEmpty && (
            <EmptyState
              compact
              icon={<FolderOpen size={24} />}
              title={t('rightSidebar.fileBrowser.empty')}
              text={t('rightSidebar.fileBrowser.emptyText')}
              actions={
                <Button icon={<FilePlus size={14} />} onClick={() => create('file')}>
                  {t('ccAgent.workdirBrowse.treeAction.newFile')}
                </Button>
              }
            />
          )
        }
        openPath={openPath}
        onOpen={openFile}
        onOpenInNewTab={openInNewTab}
        onAttach={(relPath, draftId) => void attach(relPath, draftId)}
        keepUnsaved={keepUnsaved}
        onRenamed={moved}
        onRemoved={(relPath) => openPath && isWithin(openPath, relPath) && close()}
      />
    )
  }

  // The key gives each path its own `FileBody`, so no state of one file carries over to the next.
  // The list has a width of its own only beside a file; alone, it is left to the styles.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps keys of its content from others.
    <section ref={panel} className={styles.panel} data-open={openPath !== null || undefined} onKeyDown={onKeyDown}>
      {openPath !== null && (
        <>
          <div className={styles.file}>
            <FileBody
              key={openPath}
              sessionId={sessionId}
              workdir={workdir}
              relPath={openPath}
              visit={visit}
              onClose={closeFile}
              onAttach={(relPath) => void attach(relPath)}
              onOpened={onOpened}
            />
          </div>
          <SplitHandle
            className={styles.handle}
            label={t('ccAgent.workdirBrowse.resizeTree')}
            value={width.share()}
            onMove={width.move}
            onMoveEnd={width.keep}
            onReset={width.reset}
          />
        </>
      )}
      <div className={styles.list} style={openPath === null ? undefined : { width: width.width }}>
        <div className={styles.tools}>
          <SearchBar
            ref={searchBar}
            query={query}
            choices={choices}
            onQuery={setQuery}
            onChoices={setChoices}
            onLeave={() => (query ? results.current?.focus() : fileTree.current?.focus())}
          />
          <TreeMenu store={store} onCreate={create} />
        </div>
        {list()}
      </div>
      {question && <SwitchQuestion {...question} />}
    </section>
  )
}
