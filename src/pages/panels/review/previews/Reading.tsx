/*
 * Shows a small spinner with a translated label while a preview is being read.
 */
import { useText } from '../../../texts'
import { Spinner } from '../../../ui/Spinner'
import styles from './previews.module.css'

export function Reading() {
  const t = useText()
  return (
    <span className={styles.reading}>
      <Spinner size={16} label={t('rightSidebar.review.reading')} />
    </span>
  )
}
