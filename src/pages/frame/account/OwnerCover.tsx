import { useText } from '../../texts'
import { Spinner } from '../../ui/Spinner'
import styles from './OwnerCover.module.css'

/**
 * Lies over the window while nobody's data is open, once that lasts longer than a moment. `isSignedOut`: it stays so until
 * the user signs in, for which the main window is there.
 */
export function OwnerCover({ isSignedOut = false }: { readonly isSignedOut?: boolean }) {
  const t = useText()
  return (
    <div data-blocks-shortcuts className={styles.cover}>
      <p role="status" className={styles.text}>
        {!isSignedOut && <Spinner />}
        {t(isSignedOut ? 'account.none.title' : 'account.opening')}
      </p>
    </div>
  )
}
