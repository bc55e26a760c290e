import styles from './list.module.css'

/** How many lines came and went. */
export function ChangeCounts({ additions, deletions }: { readonly additions: number; readonly deletions: number }) {
  return (
    <span className={styles.counts}>
      {additions > 0 && <span className={styles.additions}>+{additions}</span>}
      {deletions > 0 && <span className={styles.deletions}>−{deletions}</span>}
    </span>
  )
}
