/*
 * Shows the changed files as a tree of folders that can be closed. The sections become a tree, and
 * the tree together with the closed folders becomes a flat list of rows, which CursorList draws
 * and moves its cursor through. Opening a row either flips its folder, which gives a new list of
 * rows, or hands the key of its file to the caller. The closed folders are the only state kept
 * here; which file counts as selected comes from outside.
 */
import { ChevronRight } from 'lucide-react'
import { useMemo, useState } from 'react'
import { CursorList } from '../../../common/list/CursorList'
import { visibleText } from '../../../common/visibleText'
import { useText } from '../../../texts'
import { buildFileTree, type TreeNode } from '../model/fileTree'
import type { ReviewFile, ReviewSection } from '../model/reviewSections'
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
  /** Its path. */
  readonly key: string
  readonly node: TreeNode<ReviewFile>
  readonly level: number
  /**
   * The path of the folder around it, which is also the key of that folder's row; undefined at the
   * top level.
   */
  readonly parent: string | undefined
}

const ROW_HEIGHT = 26
const INDENT = 12

/** The changed files by their folders. A choice leads to the file in the list beside it. */
export function FileTree({ sections, fileInSight, onGoTo }: FileTreeProps) {
  const t = useText()
  // Closed folders are kept, not open ones, so all are open at first and a folder that turns up
  // later starts open too.
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set())
  // When two sections have the same path, the file of the later one wins, so a choice leads there
  // and only its key can match fileInSight.
  const tree = useMemo(() => {
    // A file that is staged in part stands here once.
    const files = new Map(sections.flatMap((section) => section.files).map((file) => [file.diff.path, file]))
    return buildFileTree([...files.values()], (file) => file.diff.path)
  }, [sections])
  const rows = useMemo(() => treeRows(tree, closed), [tree, closed])

  const open = ({ node }: TreeRow) => {
    if (node.type === 'file') return onGoTo(node.file.key)
    const next = new Set(closed)
    // delete() returns false when the path was not in the set, which means that the folder was
    // open and has to be closed now.
    if (!next.delete(node.path)) next.add(node.path)
    setClosed(next)
  }
  const isOpen = ({ node }: TreeRow) => node.type === 'folder' && !closed.has(node.path)

  return (
    <div className={styles.tree}>
      <CursorList
        role="tree"
        label={t('rightSidebar.review.fileTree.label')}
        items={rows}
        heightOf={() => ROW_HEIGHT}
        onOpen={open}
        keys={(row, moveTo) => ({
          // From an open folder the next row is its first child, as rows stand in the order of the
          // tree.
          ArrowRight: () =>
            row.node.type === 'folder' && !isOpen(row) ? open(row) : moveTo(rows[rows.indexOf(row) + 1]?.key),
          ArrowLeft: () => (isOpen(row) ? open(row) : moveTo(row.parent)),
          ' ': () => open(row),
        })}
        rowProps={(row) => {
          const { node, level } = row
          const name = visibleText(node.name)
          return {
            role: 'treeitem',
            title: visibleText(node.path),
            'aria-level': level + 1,
            'aria-label': node.type === 'file' ? `${name}, ${fileState(node.file.diff, t)}` : name,
            'aria-selected': node.type === 'file' && node.file.key === fileInSight,
            ...(node.type === 'folder' && { 'aria-expanded': isOpen(row) }),
          }
        }}
      >
        {({ node, level }) => (
          <>
            <span className={styles.indent} style={{ width: level * INDENT }} />
            {node.type === 'folder' ? (
              <ChevronRight size={13} className={styles.arrow} />
            ) : (
              <FileState diff={node.file.diff} />
            )}
            <span className={styles.name} data-kind={node.type}>
              {visibleText(node.name)}
            </span>
          </>
        )}
      </CursorList>
    </div>
  )
}

/**
 * Goes depth first and leaves out what is below a closed folder. A folder src with a.ts gives src
 * at level 0 and a.ts at level 1 with the parent src; once src is closed, only its own row is
 * left.
 */
function treeRows(tree: readonly TreeNode<ReviewFile>[], closed: ReadonlySet<string>): readonly TreeRow[] {
  const rows: TreeRow[] = []
  const add = (nodes: readonly TreeNode<ReviewFile>[], level: number, parent?: string) => {
    for (const node of nodes) {
      rows.push({ key: node.path, node, level, parent })
      if (node.type === 'folder' && !closed.has(node.path)) add(node.children, level + 1, node.path)
    }
  }
  add(tree, 0)
  return rows
}
