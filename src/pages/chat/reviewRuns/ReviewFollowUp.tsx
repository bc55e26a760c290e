import { useText } from '../../texts'
import styles from './reviewRuns.module.css'

/** Stands where the working agent got the findings. The card above has them already. */
export function ReviewFollowUp() {
  const t = useText()
  return <p className={styles.followUp}>{t('chat.reviewRun.sentBack')}</p>
}
