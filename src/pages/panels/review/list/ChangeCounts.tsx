import styles from './list.module.css'

/** How many lines came and went. Drawn only: the names of rows say it in words. */
export function ChangeCounts({ additions, deletions }: { readonly additions: number; readonly deletions: number }) {
  return (
    <span className={styles.counts}>
      {additions > 0 && <span className={styles.additions} data-drawn={`+${additions}`} />}
      {deletions > 0 && <span className={styles.deletions} data-drawn={`−${deletions}`} />}
    </span>
  )
}
