import type { ReviewDiffSummaryEntry } from '@marnu/maker-shared/channels'
import { useText } from '../../../texts'
import { ChangeCounts } from '../list/ChangeCounts'
import styles from './writing.module.css'

const MAX_NAMED = 8

/** What a discard takes away: the files with their lines, those that git has no copy of first. */
export function DiscardedFiles({ files }: { readonly files: readonly ReviewDiffSummaryEntry[] }) {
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
    </span>
  )
}
