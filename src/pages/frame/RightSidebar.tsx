import { useText } from '../texts'
import { EmptyState } from '../ui/EmptyState'
import styles from './RightSidebar.module.css'

/** The tabs that belong to the current session. */
export function RightSidebar() {
  const t = useText()
  return (
    <aside aria-label={t('rightSidebar.label')} className={styles.sidebar}>
      <EmptyState compact title={t('rightSidebar.empty')} text={t('rightSidebar.emptyText')} />
    </aside>
  )
}
