/*
 * Draws the heading bar of a file with its state, name, folder, line counts and buttons, all from
 * props and without state of its own.
 */
import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { ChevronRight } from 'lucide-react'
import { visibleText } from '../../../common/visibleText'
import { useText } from '../../../texts'
import { ChangeCounts } from './ChangeCounts'
import type { RowAction } from './DiffList'
import { FileState } from './FileState'
import styles from './list.module.css'
import { RowButtons } from './RowButtons'
import { fileName, filePlace } from './rowLabel'

interface FileRowProps {
  readonly diff: ReviewFileDiff
  readonly isOpen: boolean
  readonly actions: readonly RowAction[]
  readonly isCursor: boolean
}

/** The heading of one file. It stays at the top while its lines are read. */
export function FileRow({ diff, isOpen, ...buttons }: FileRowProps) {
  // What remains in buttons is actions and isCursor, passed on as they are. No click is handled on
  // the bar itself: DiffList finds the row from the target of the click and opens or closes the
  // file.
  const t = useText()
  return (
    <div className={styles.bar} title={visibleText(diff.path)}>
      <ChevronRight size={14} className={styles.arrow} data-open={isOpen || undefined} />
      <FileState diff={diff} />
      <span className={styles.name}>{fileName(diff)}</span> <span className={styles.folder}>{filePlace(diff, t)}</span>
      <ChangeCounts {...diff} />
      <RowButtons {...buttons} />
    </div>
  )
}
