import type { RowAction } from './DiffList'
import styles from './list.module.css'
import { RowButtons } from './RowButtons'

/** What can be done with a hunk, over the end of its first row. */
export function HunkActions(props: { readonly actions: readonly RowAction[]; readonly isCursor: boolean }) {
  if (!props.actions.length) return null
  return (
    <span className={styles.hunkActions}>
      <RowButtons {...props} />
    </span>
  )
}
