/*
 * Turns a review of unknown shape into one paragraph, checking each field before it picks a text.
 */
import { ALWAYS_ASKED_ABOUT } from '@marnu/maker-shared/permissionReview'
import { isRecord } from '@marnu/maker-shared/records'
import { useText } from '../../texts'
import styles from './interactions.module.css'
import { inOneLine } from './permissionWords'

/** Why the user is asked in the automatic mode. */
export function ReviewReason({ review }: { readonly review: unknown }) {
  const t = useText()
  if (!isRecord(review)) return null
  const { ground, reason } = review
  // Taking the value from the list keeps an unknown one out of the text key below.
  const about = ALWAYS_ASKED_ABOUT.find((one) => one === review.about)
  const known = ground === 'always-asked' || ground === 'unclear' || ground === 'no-verdict' ? ground : 'model'
  // Only a ground that falls back to 'model' shows the given reason; without one the general
  // sentence stands.
  const words = known === 'model' && typeof reason === 'string' ? inOneLine(reason) : ''
  return (
    <p className={styles.description}>
      {words ? t('permissionReview.asks.modelReason', { reason: words }) : t(`permissionReview.asks.${known}`)}{' '}
      {known === 'always-asked' && about && t(`permissionReview.asks.about.${about}`)}
    </p>
  )
}
