import { useText } from '../../texts'
import { Spinner } from '../../ui/Spinner'
import styles from './OwnerCover.module.css'

/** Lies over the window while nobody's data is open, once that lasts longer than a moment. */
export function OwnerCover() {
  const t = useText()
  return (
    <div data-blocks-shortcuts className={styles.cover}>
      <p role="status" className={styles.text}>
        <Spinner />
        {t('account.opening')}
      </p>
    </div>
  )
}
