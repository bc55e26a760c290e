import { Spinner } from '../../ui/Spinner'
import styles from './help.module.css'

/** What the help does just now, where its answer will stand. */
export function HelpStatusBubble({ label }: { readonly label: string }) {
  return (
    <p className={styles.status}>
      <Spinner size={14} />
      {label}
    </p>
  )
}
