/*
 * Shows the changed files as a virtualized tree of folders with a keyboard cursor of its own. The
 * sections become a tree, which is flattened into rows without the contents of closed folders. The
 * cursor is a place among these rows, and the focus stays on the frame, which names the cursor's
 * row through aria-activedescendant. Keys and clicks meet in open(), which flips a folder or
 * reports the chosen file to the caller.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { ChevronRight } from 'lucide-react'
import { type KeyboardEvent, useCallback, useId, useMemo, useRef, useState } from 'react'
import { useText } from '../../../texts'
import { buildFileTree, type TreeNode } from '../model/fileTree'
import type { ReviewFile, ReviewSection } from '../model/sections'
import { FileState } from './FileState'
import { fileState } from './rowLabel'
import styles from './tree.module.css'

interface FileTreeProps {
  readonly sections: readonly ReviewSection[]
  /** The file at the top of the list beside it. */
  readonly fileInSight: string | null
  readonly onGoTo: (fileKey: string) => void
}

interface TreeRow {
  readonly node: TreeNode<ReviewFile>
  readonly level: number
  /**
   * The place of its folder's row in the same list, or -1 at the top level. It holds only for the
   * list it was built with, as closing a folder shifts the rows after it.
   */
  readonly parent: number
}

/** The changed files by their folders. A choice leads to the file in the list beside it. */
export function FileTree({ sections, fileInSight, onGoTo }: FileTreeProps) {
  const t = useText()
  const id = useId()
  const frame = useRef<HTMLDivElement>(null)
  // Paths outlast a new tree, so a folder stays closed when the sections change.
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set())
  const [cursor, setCursor] = useState(0)
  // Of two files with the same path the one from the later section is kept, and a choice leads to
  // that one.
  const tree = useMemo(() => {
    // A file that is staged in part stands here once.
    const files = new Map(sections.flatMap((section) => section.files).map((file) => [file.diff.path, file]))
    return buildFileTree([...files.values()], (file) => file.diff.path)
  }, [sections])
  const rows = useMemo(() => treeRows(tree, closed), [tree, closed])
  // The list may have become shorter since the cursor was set: a cursor at 9 with six rows left is
  // taken as 5. Without rows this is -1, no row is found and keys are ignored.
  const place = Math.min(cursor, rows.length - 1)
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => frame.current,
    // Rows are not measured after drawing, so this has to match the height that their style gives
    // them.
    estimateSize: () => 26,
    getItemKey: useCallback((index: number) => rows[index]?.node.path ?? index, [rows]),
    overscan: 12,
    paddingStart: 4,
    paddingEnd: 8,
  })

  const moveTo = (index: number) => {
    // Keeps the cursor within the rows, so an arrow key at either end stays where it is.
    const next = Math.max(0, Math.min(rows.length - 1, index))
    setCursor(next)
    virtualizer.scrollToIndex(next)
  }
  const toggle = (path: string) => {
    const next = new Set(closed)
    if (!next.delete(path)) next.add(path)
    setClosed(next)
  }
  const open = ({ node }: TreeRow) => (node.type === 'folder' ? toggle(node.path) : onGoTo(node.file.key))

  const onKeyDown = (event: KeyboardEvent) => {
    const row = rows[place]
    if (!row || event.ctrlKey || event.metaKey || event.altKey) return
    const isClosed = closed.has(row.node.path)
    // Keys that are not listed give undefined and keep their usual effect in the browser.
    const act = {
      ArrowDown: () => moveTo(place + 1),
      ArrowUp: () => moveTo(place - 1),
      Home: () => moveTo(0),
      End: () => moveTo(rows.length - 1),
      // On an open folder this steps to its first child, or to whatever row follows if it has
      // none.
      ArrowRight: () => (row.node.type === 'folder' && isClosed ? toggle(row.node.path) : moveTo(place + 1)),
      // Closes an open folder; from a file or a closed folder it goes to the parent, and at the
      // top level it stays.
      ArrowLeft: () =>
        row.node.type === 'folder' && !isClosed ? toggle(row.node.path) : row.parent >= 0 && moveTo(row.parent),
      Enter: () => open(row),
      ' ': () => open(row),
    }[event.key]
    if (!act) return
    event.preventDefault()
    act()
  }

  return (
    <div
      ref={frame}
      role="tree"
      tabIndex={0}
      aria-label={t('rightSidebar.review.fileTree.label')}
      aria-activedescendant={rows[place] && `${id}${place}`}
      className={styles.tree}
      onKeyDown={onKeyDown}
    >
      <div role="presentation" className={styles.sheet} style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, key, start }) => {
          const row = rows[index]
          if (!row) return null
          const { node, level } = row
          // Also true for files, whose paths are not put into the closed set; it is used for
          // folders only.
          const isOpen = !closed.has(node.path)
          return (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the tree has the focus and handles the keys.
            // biome-ignore lint/a11y/useFocusableInteractive: see above.
            <div
              key={key}
              id={`${id}${index}`}
              role="treeitem"
              aria-level={level + 1}
              aria-label={node.type === 'file' ? `${node.name}, ${fileState(node.file.diff, t)}` : node.name}
              aria-selected={node.type === 'file' && node.file.key === fileInSight}
              {...(node.type === 'folder' && { 'aria-expanded': isOpen })}
              data-cursor={index === place || undefined}
              title={node.path}
              className={styles.row}
              style={{ transform: `translateY(${start}px)`, paddingInlineStart: 8 + level * 12 }}
              onClick={() => {
                // The place stays right after a folder is flipped, because only rows below it come
                // or go.
                setCursor(index)
                open(row)
              }}
            >
              {node.type === 'folder' ? (
                <ChevronRight size={13} className={styles.arrow} data-open={isOpen || undefined} />
              ) : (
                <FileState diff={node.file.diff} />
              )}
              <span className={styles.name} data-kind={node.type}>
                {node.name}
              </span>
            </div>
          )
        })}
      </div>
    </div>
  )
}

function treeRows(tree: readonly TreeNode<ReviewFile>[], closed: ReadonlySet<string>): readonly TreeRow[] {
  const rows: TreeRow[] = []
  const add = (nodes: readonly TreeNode<ReviewFile>[], level: number, parent: number) => {
    for (const node of nodes) {
      // push() returns the new length, so one less is the place of this row, which its children
      // get as their parent. With src at 0, its first file stands at 1 and has the parent 0.
      const place = rows.push({ node, level, parent }) - 1
      if (node.type === 'folder' && !closed.has(node.path)) add(node.children, level + 1, place)
    }
  }
  add(tree, 0, -1)
  return rows
}
