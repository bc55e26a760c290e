/*
 * Renders the limits of a subscription as a list, with what is left of each, a meter and the
 * outlook. quotasOf sets the order and marks the limits that have begun anew; the other helpers
 * turn each one into words. Without usage the list is empty.
 */
import { isUsedUp } from '@marnu/maker-shared/subscriptionUsage'
import { useText } from '../../texts'
import { limitName } from '../usageWords'
import styles from './QuotaList.module.css'
import { leftOf, outlookOf, percentLeft, quotasOf } from './quotaWords'
import type { KnownQuota } from './useQuota'

/** What is left of each limit of a subscription, and when it begins anew. */
export function QuotaList({ usage, now }: KnownQuota) {
  const t = useText()
  return (
    <ul>
      {(usage ? quotasOf(usage, now) : []).map((quota) => {
        // A limit that has begun anew gets neither a meter nor the used-up mark, since its last
        // known percentage no longer holds.
        const { window, hasBegunAnew } = quota
        const name = limitName(t, window)
        return (
          <li key={window.id} className={styles.limit} data-used-up={(!hasBegunAnew && isUsedUp(window)) || undefined}>
            <span>{name}</span>
            <span className={styles.left}>{leftOf(t, quota)}</span>
            {!hasBegunAnew && (
              <meter className={styles.bar} aria-label={name} min={0} max={100} value={percentLeft(window)} />
            )}
            {outlookOf(t, quota, now).map((line) => (
              <span key={line} className={styles.outlook}>
                {line}
              </span>
            ))}
          </li>
        )
      })}
    </ul>
  )
}
