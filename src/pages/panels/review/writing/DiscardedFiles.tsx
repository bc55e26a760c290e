/*
 * Makes the description of the question that comes before files are discarded. It lists each file
 * with its added and deleted lines and marks untracked ones as deleted. Paths that were chosen but
 * stay untouched follow in a list of their own, which is left out when there are none.
 */
import type { ReviewDiffSummaryEntry } from '@marnu/maker-shared/channels'
import { visibleText } from '../../../common/visibleText'
import { useText } from '../../../texts'
import { ChangeCounts } from '../list/ChangeCounts'
import { LostList } from './LostList'
import styles from './writing.module.css'

interface DiscardedFilesProps {
  readonly files: readonly ReviewDiffSummaryEntry[]
  /** Chosen as well, but never discarded from here. */
  readonly leftAlone: readonly string[]
}

/** What a discard takes away: the files with their lines, those that git has no copy of first. */
export function DiscardedFiles({ files, leftAlone }: DiscardedFilesProps) {
  const t = useText()
  // Untracked files go first because LostList names only the first 500. Of 600 files with 20
  // untracked ones, all 20 are named and 100 others are merely counted. Within both groups the
  // order stays.
  const deleted = files.filter(({ status }) => status === 'untracked')
  return (
    <span className={styles.loss}>
      <span>{t('rightSidebar.review.discard.text')}</span>
      <LostList items={[...deleted, ...files.filter(({ status }) => status !== 'untracked')]}>
        {({ id, path, status, additions, deletions }) => (
          <span key={id} className={styles.lostFile}>
            <span className={styles.lostPath}>{visibleText(path)}</span>
            {status === 'untracked' && (
              <strong className={styles.deleted}>{t('rightSidebar.review.discard.isDeleted')}</strong>
            )}
            <ChangeCounts additions={additions} deletions={deletions} />
          </span>
        )}
      </LostList>
      {leftAlone.length > 0 && (
        <>
          <span>{t('rightSidebar.review.discard.leftAlone')}</span>
          <LostList items={leftAlone}>
            {(path) => (
              <span key={path} className={styles.lostFile}>
                <span className={styles.lostPath}>{visibleText(path)}</span>
              </span>
            )}
          </LostList>
        </>
      )}
    </span>
  )
}
