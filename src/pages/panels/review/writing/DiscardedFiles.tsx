import type { ReviewDiffSummaryEntry } from '@marnu/maker-shared/channels'
import { useText } from '../../../texts'
import { ChangeCounts } from '../list/ChangeCounts'
import styles from './writing.module.css'

const MAX_NAMED = 8

interface DiscardedFilesProps {
  readonly files: readonly ReviewDiffSummaryEntry[]
  /** Chosen as well, but never discarded from here. */
  readonly leftAlone: readonly string[]
}

/** What a discard takes away: the files with their lines, those that git has no copy of first. */
export function DiscardedFiles({ files, leftAlone }: DiscardedFilesProps) {
  const t = useText()
  const deleted = files.filter(({ status }) => status === 'untracked')
  const named = [...deleted, ...files.filter(({ status }) => status !== 'untracked')].slice(0, MAX_NAMED)
  return (
    <span className={styles.loss}>
      <span>{t('rightSidebar.review.discard.text')}</span>
      {named.map(({ id, path, status, additions, deletions }) => (
        <span key={id} className={styles.lostFile}>
          <span className={styles.lostPath}>{path}</span>
          {status === 'untracked' && (
            <strong className={styles.deleted}>{t('rightSidebar.review.discard.isDeleted')}</strong>
          )}
          <ChangeCounts additions={additions} deletions={deletions} />
        </span>
      ))}
      {files.length > named.length && (
        <span>{t('rightSidebar.review.discard.more', { count: files.length - named.length })}</span>
      )}
      {leftAlone.length > 0 && <span>{t('rightSidebar.review.discard.leftAlone')}</span>}
      {leftAlone.slice(0, MAX_NAMED).map((path) => (
        <span key={path} className={styles.lostFile}>
          <span className={styles.lostPath}>{path}</span>
        </span>
      ))}
      {leftAlone.length > MAX_NAMED && (
        <span>{t('rightSidebar.review.discard.more', { count: leftAlone.length - MAX_NAMED })}</span>
      )}
    </span>
  )
}
