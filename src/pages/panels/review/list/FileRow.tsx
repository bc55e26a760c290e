import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { ChevronRight } from 'lucide-react'
import { useText } from '../../../texts'
import { ChangeCounts } from './ChangeCounts'
import type { RowAction } from './DiffList'
import { FileState } from './FileState'
import styles from './list.module.css'
import { RowButtons } from './RowButtons'

interface FileRowProps {
  readonly diff: ReviewFileDiff
  readonly isOpen: boolean
  readonly actions: readonly RowAction[]
  readonly isCursor: boolean
}

/** The heading of one file. It stays at the top while its lines are read. */
export function FileRow({ diff, isOpen, ...buttons }: FileRowProps) {
  const t = useText()
  const { path, oldPath, additions, deletions } = diff
  const slash = path.lastIndexOf('/')
  const folder = path.slice(0, Math.max(0, slash))
  return (
    <div className={styles.bar} title={path}>
      <ChevronRight size={14} className={styles.arrow} data-open={isOpen || undefined} />
      <FileState diff={diff} />
      <span className={styles.name}>{path.slice(slash + 1)}</span>
      <span className={styles.folder}>
        {oldPath !== null && oldPath !== path ? t('rightSidebar.review.file.movedFrom', { path: oldPath }) : folder}
      </span>
      <ChangeCounts additions={additions} deletions={deletions} />
      <RowButtons {...buttons} />
    </div>
  )
}
