/*
 * Draws a spinner and a title over the window for as long as its parent says so.
 */
import { useText } from '../texts'
import { Spinner } from '../ui/Spinner'
import styles from './ClosingOverlay.module.css'

/** Lies over the whole window while the app closes. */
export function ClosingOverlay({ visible }: { readonly visible: boolean }) {
  const t = useText()
  if (!visible) return null
  // One text serves as both the visible line and the accessible name.
  const title = t('titleBar.closing.title')
  return (
    <div role="alertdialog" aria-live="polite" aria-label={title} data-blocks-shortcuts className={styles.overlay}>
      <p className={styles.text}>
        <Spinner />
        {title}
      </p>
    </div>
  )
}
