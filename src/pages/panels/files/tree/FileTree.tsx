/*
 * Draws the entries of a FileTreeStore as a tree and lets the user open, create, rename, remove,
 * copy and attach them. The store owns which folders are open and what they hold; this component
 * only keeps which row is being named. Changes on disk go through useEntryActions. Once one
 * succeeds, the caller is told of a renamed or removed path and the store is read again, so the
 * rows follow from the store and are not edited here. Menu, keys and drag lead to the same few
 * functions.
 */
import type { FileKind, FolderEntry } from '@marnu/maker-shared/channels'
import {
  AtSign,
  ChevronRight,
  Copy,
  FilePlus,
  FolderOpen,
  FolderPlus,
  PencilLine,
  RefreshCw,
  SquarePlus,
  Trash2,
} from 'lucide-react'
import { type DragEvent, type ReactNode, type Ref, useImperativeHandle, useMemo, useRef, useState } from 'react'
import { CursorList, type CursorListHandle } from '../../../common/list/CursorList'
import { showInFolder } from '../../../common/showInFolder'
import { FILE_KEYS, keyLabel } from '../../../common/viewKeys'
import { visibleText } from '../../../common/visibleText'
import { sessionPlaces } from '../../../host'
import { useText } from '../../../texts'
import { copyText } from '../../../ui/copyText'
import type { MenuEntry } from '../../../ui/Menu'
import { Spinner } from '../../../ui/Spinner'
import { dragToMessage } from '../attachToMessage'
import { reportFailure } from '../fileFailures'
import { absolutePathOf, folderOf, nameOf, shownName } from '../filePaths'
import styles from './FileTree.module.css'
import type { FileTreeStore, TreeSnapshot } from './FileTreeStore'
import { FileIcon, FolderIcon } from './fileIcons'
import { NameField } from './NameField'
import { type PendingEntry, type TreeRow, treeRows } from './treeRows'
import { useEntryActions } from './useEntryActions'

export interface FileTreeHandle {
  focus(): void
  /** Begins a new entry beside the one with the cursor. */
  create(type: FileKind): void
}

interface FileTreeProps {
  readonly ref?: Ref<FileTreeHandle>
  readonly sessionId: string
  readonly workdir: string
  readonly store: FileTreeStore
  readonly tree: TreeSnapshot
  /** What stands there while nothing else does. */
  readonly empty: ReactNode
  readonly openPath: string | null
  readonly onOpen: (relPath: string, isByKey: boolean) => void
  readonly onOpenInNewTab: (relPath: string) => void
  /** Without a draft: to the message of this session. */
  readonly onAttach: (relPath: string, draftId?: string) => void
  /** Gives the host what isn't saved of a file before its name changes. */
  readonly keepUnsaved: () => Promise<void>
  readonly onRenamed: (from: string, to: string) => void
  readonly onRemoved: (relPath: string) => void
}

/**
 * Pixels per level: a row at depth 3 is indented by 42.
 */
const INDENT = 14

/** The files of a working directory, as a tree that the keyboard alone can use. */
export function FileTree(props: FileTreeProps) {
  const { sessionId, workdir, store, tree, openPath, onOpen, onAttach } = props
  // Attaching, dragging and showing in a folder are offered only if the session belongs to no
  // other device, as they hand over paths of this computer.
  const isHere = sessionPlaces.deviceOf(sessionId) === undefined
  const t = useText()
  const list = useRef<CursorListHandle>(null)
  // The new entry that is being named. It exists only as a row until the name is done.
  const [pending, setPending] = useState<PendingEntry | null>(null)
  // The path whose row shows a field in place of its name, or null.
  const [renaming, setRenaming] = useState<string | null>(null)
  const actions = useEntryActions(sessionId, workdir)
  const { entries, expanded } = tree
  // Built from these two parts of the snapshot alone, so that a change of the loading paths
  // doesn't build the rows again.
  const rows = useMemo(() => treeRows({ entries, expanded }, pending), [entries, expanded, pending])
  // The folder of the row that was opened last, where an empty path is the working directory
  // itself. Nothing drawn depends on it, so a ref will do.
  const lastFolder = useRef('')

  const toggle = ({ relPath }: FolderEntry) => store.toggleFolder(relPath)
  const open = (row: TreeRow, isByKey: boolean) => {
    // A row that is still being named has no entry to open.
    if (row.kind === 'pending') return
    lastFolder.current = folderFor(row.entry)
    if (row.entry.type === 'directory') toggle(row.entry)
    else onOpen(row.entry.relPath, isByKey)
  }
  // The menu passes a folder. Without one, as when the handle is called with a type alone, the
  // default is read at that moment from lastFolder.
  const create = (type: FileKind, parentRel = lastFolder.current) => {
    // The new row would not be seen in a closed folder. The test is needed because toggling an
    // open one would close it.
    if (parentRel && !tree.expanded.has(parentRel)) store.toggleFolder(parentRel)
    setPending({ parentRel, type })
  }
  // Without a dependency list the handle is renewed with each render, so its create sees the
  // folders that are open now.
  useImperativeHandle(props.ref, () => ({ focus: () => list.current?.focus(), create }))

  /** The cursor goes to the entry as soon as its folder was read again. */
  const show = async (relPath: string) => {
    // Both must be done before the cursor moves: the folders above the entry have to be open and
    // the entry itself has to be read, or there would be no row to move to.
    await Promise.all([store.expandToPath(relPath), store.refresh()])
    list.current?.moveTo(relPath)
  }
  // Called once the field is done. A name that is null or empty ends it with nothing created.
  const finishNew = async (name: string | null) => {
    setPending(null)
    // The field disappears with its row, so the focus goes back to the list and the keyboard keeps
    // working.
    list.current?.focus()
    // pending is still the value of the render that drew the field, although the state was cleared
    // above.
    if (!pending || !name) return
    const created = await actions.create(pending.parentRel, name, pending.type)
    if (!created) return
    await show(created)
    // A new file is opened at once, while a new folder only gets the cursor.
    if (pending.type === 'file') onOpen(created, true)
  }
  const finishRename = async (relPath: string, name: string | null) => {
    setRenaming(null)
    list.current?.focus()
    if (!name) return
    // The rename waits for this, because afterwards the old path no longer names the file.
    await props.keepUnsaved()
    const renamed = await actions.rename(relPath, name)
    if (!renamed) return
    // The caller learns the new path before the tree is read again, so what it has open under the
    // old one can follow first.
    props.onRenamed(relPath, renamed)
    await show(renamed)
  }
  const remove = async ({ relPath }: FolderEntry) => {
    // Without a confirmed removal neither the caller nor the store is touched.
    if (!(await actions.remove(relPath))) return
    props.onRemoved(relPath)
    await store.refresh()
  }
  const copy = (text: string) => void copyText(text).catch((failure: unknown) => reportFailure(failure, text))

  // These entries create in the folder they are given, whatever row was opened last.
  const newEntries = (folder: string): readonly MenuEntry[] => [
    {
      label: t('ccAgent.workdirBrowse.treeAction.newFile'),
      icon: <FilePlus size={14} />,
      onSelect: () => create('file', folder),
    },
    {
      label: t('ccAgent.workdirBrowse.treeAction.newFolder'),
      icon: <FolderPlus size={14} />,
      onSelect: () => create('directory', folder),
    },
  ]
  // Serves the list as a whole and the row that is still being named. Its new entries go to the
  // top level.
  const menuOfAll: readonly MenuEntry[] = [
    ...newEntries(''),
    { kind: 'separator' },
    {
      label: t('ccAgent.workdirBrowse.treeAction.refresh'),
      icon: <RefreshCw size={14} />,
      onSelect: () => void store.refresh(),
    },
  ]
  // Built for each row: opening in a tab and attaching are for files alone, while the entries for
  // new files and folders use the row's own folder or the one around it.
  const menu = (row: TreeRow): readonly MenuEntry[] => {
    if (row.kind === 'pending') return menuOfAll
    const { entry } = row
    const { relPath } = entry
    return [
      ...(entry.type === 'file'
        ? [
            {
              label: t('rightSidebar.tabs.openFile'),
              icon: <SquarePlus size={14} />,
              onSelect: () => props.onOpenInNewTab(relPath),
            },
            ...(isHere
              ? [
                  {
                    label: t('ccAgent.workdirBrowse.treeAction.attach'),
                    icon: <AtSign size={14} />,
                    // No draft is named here, unlike for a drag.
                    onSelect: () => onAttach(relPath),
                  },
                ]
              : []),
            { kind: 'separator' } as const,
          ]
        : []),
      ...newEntries(folderFor(entry)),
      { kind: 'separator' },
      {
        label: t('ccAgent.workdirBrowse.treeAction.copyPath'),
        icon: <Copy size={14} />,
        onSelect: () => copy(absolutePathOf(workdir, relPath)),
      },
      { label: t('ccAgent.workdirBrowse.treeAction.copyRelativePath'), onSelect: () => copy(relPath) },
      ...(isHere
        ? [
            {
              label: t('chat.file.showInFolder'),
              icon: <FolderOpen size={14} />,
              onSelect: () => void showInFolder(absolutePathOf(workdir, relPath)),
            },
          ]
        : []),
      { kind: 'separator' },
      {
        label: t('ccAgent.workdirBrowse.treeAction.rename'),
        icon: <PencilLine size={14} />,
        shortcut: keyLabel(FILE_KEYS.rename),
        // Only turns the row's name into a field. The renaming itself starts when that field is
        // done.
        onSelect: () => setRenaming(relPath),
      },
      {
        label: t('ccAgent.workdirBrowse.treeAction.remove'),
        icon: <Trash2 size={14} />,
        shortcut: keyLabel(FILE_KEYS.remove),
        danger: true,
        onSelect: () => void remove(entry),
      },
    ]
  }

  const treeList = (
    <CursorList
      ref={list}
      role="tree"
      label={t('ccAgent.workdirBrowse.label')}
      items={rows}
      startKey={openPath}
      onOpen={open}
      nameOf={(row) => (row.kind === 'entry' ? nameOf(row.entry.relPath) : '')}
      menu={menu}
      menuOfAll={menuOfAll}
      keys={(row, moveTo): Readonly<Record<string, () => void>> => {
        // While a name is typed, space, arrows and the other keys belong to the field.
        if (row.kind === 'pending') return {}
        const { entry } = row
        const isOpen = entry.type === 'directory' && tree.expanded.has(entry.relPath)
        return {
          ' ': () => open(row, false),
          // An open folder closes first. From a closed folder or a file the cursor goes up to the
          // folder around it, whose path is also its row's key.
          ArrowLeft: () => (isOpen ? toggle(entry) : moveTo(folderOf(entry.relPath))),
          ArrowRight: () => {
            // In the flat list the row right after an open folder is its first child, if it has
            // one.
            if (isOpen) moveTo(rows[rows.indexOf(row) + 1]?.key)
            else if (entry.type === 'directory') toggle(entry)
          },
          // The same keys are shown as shortcuts in the menu, both taken from FILE_KEYS, so that
          // they can't drift apart.
          [FILE_KEYS.rename.key]: () => setRenaming(entry.relPath),
          [FILE_KEYS.remove.key]: () => void remove(entry),
        }
      }}
      rowProps={(row) => ({
        role: 'treeitem',
        'aria-level': row.depth + 1,
        'aria-selected': row.kind === 'entry' && row.entry.relPath === openPath,
        ...(row.kind === 'entry' && {
          title: visibleText(row.entry.relPath),
          ...(row.entry.type === 'directory' && { 'aria-expanded': tree.expanded.has(row.entry.relPath) }),
          draggable: isHere && row.entry.type === 'file' && renaming !== row.entry.relPath,
          // A row isn't draggable while it is renamed, so the mouse can select text in its field.
          // The draft's id comes with the drop and tells onAttach which message gets the file.
          onDragStart: ({ nativeEvent }: DragEvent) =>
            dragToMessage(nativeEvent, absolutePathOf(workdir, row.entry.relPath), (draftId) =>
              onAttach(row.entry.relPath, draftId),
            ),
        }),
      })}
    >
      {(row) => {
        // An element of its own with a width, so the icons and names behind it start further in
        // with each level.
        const indent = <span style={{ width: row.depth * INDENT }} className={styles.indent} />
        // This row has no entry, so it is drawn before anything reads row.entry.
        if (row.kind === 'pending') {
          const isFile = row.pending.type === 'file'
          return (
            <>
              {indent}
              <span className={styles.chevron} />
              {isFile ? <FileIcon name="" /> : <FolderIcon isOpen={false} />}
              <NameField
                label={t(`ccAgent.workdirBrowse.treeAction.${isFile ? 'nameFile' : 'nameFolder'}`)}
                name=""
                onDone={(name) => void finishNew(name)}
              />
            </>
          )
        }
        const { relPath, type } = row.entry
        const name = nameOf(relPath)
        const isExpanded = tree.expanded.has(relPath)
        // The mark is shown only while the folder is expanded, not on each path in closedPaths.
        const isClosed = tree.closedPaths.has(relPath) && isExpanded
        // The spinner needs a folder that is loading and has no entries yet. Reading a known
        // folder again shows none, so the rows don't flicker at each refresh.
        return (
          <>
            {indent}
            <span className={styles.chevron}>{type === 'directory' && <ChevronRight size={12} />}</span>
            {type === 'directory' ? <FolderIcon isOpen={isExpanded} /> : <FileIcon name={name} />}
            {relPath === renaming ? (
              <NameField
                label={t('ccAgent.workdirBrowse.treeAction.newName', { name: shownName(relPath) })}
                name={name}
                onDone={(wanted) => void finishRename(relPath, wanted)}
              />
            ) : (
              <span className={styles.name}>{shownName(relPath)}</span>
            )}
            {isClosed && <span className={styles.closed}>{t('ccAgent.workdirBrowse.closed')}</span>}
            {tree.loadingPaths.has(relPath) && !tree.entries.has(relPath) && <Spinner size={12} />}
          </>
        )
      }}
    </CursorList>
  )
  // The list stays mounted without rows, so its ref and the menu for the whole tree are there in
  // an empty directory too.
  return (
    <>
      {rows.length === 0 && props.empty}
      {treeList}
    </>
  )
}

/**
 * The folder in which a new entry lands: a directory stands for itself, and a file such as
 * 'src/app.ts' for 'src'.
 */
const folderFor = ({ relPath, type }: FolderEntry) => (type === 'directory' ? relPath : folderOf(relPath))
