import { visibleText } from '../../common/visibleText'
import { useText } from '../../texts'
import styles from './plugins.module.css'

interface DetailMetadataProps {
  readonly author: string | undefined
  readonly version: string
}

/** In one line; a long name of the author is cut, the version never. */
export function DetailMetadata({ author, version }: DetailMetadataProps) {
  const t = useText()
  return (
    <p className={styles.metadata}>
      {author && <span>{t('settings.ghosts.detail.byAuthor', { author: visibleText(author) })}</span>}
      {author && ' · '}
      <span>v{visibleText(version)}</span>
    </p>
  )
}
