import type { HostKeyMismatch } from '@marnu/maker-shared/remoteHosts/hosts'
import { useText } from '../../texts'
import { ReadingEnd } from '../../ui/ReadingEnd'
import styles from './remoteHosts.module.css'

/** What the user decides about when a host shows another key than before. */
export function BothKeys({ seen }: { readonly seen: HostKeyMismatch }) {
  const t = useText()
  return (
    <div className={styles.keys}>
      <p>{t('settings.remote.key.text')}</p>
      <dl>
        <dt>{t('settings.remote.key.known')}</dt>
        <dd>{seen.trusted}</dd>
        <dt>{t('settings.remote.key.shown')}</dt>
        <dd>{seen.presented}</dd>
      </dl>
      <ReadingEnd />
    </div>
  )
}
