/*
 * Builds the question that comes before a forced push and resolves to the user's answer; the push
 * itself is left to the caller. The number of lost commits may be greater than the list of them,
 * and then the difference is told below the list.
 */
import type { PushResult } from '@marnu/maker-shared/channels'
import type { Translate } from '../../../texts'
import { confirm } from '../../../ui/confirm'
import { LostList } from './LostList'
import styles from './writing.module.css'

/** Tells that the remote branch has commits to merge first, names them, and asks before they are replaced. */
export function confirmForcePush(
  { remote, remoteRef, lostCount, lostCommits }: Extract<PushResult, { kind: 'needs-force' }>,
  t: Translate,
): Promise<boolean> {
  // For the remote 'origin', 'refs/heads/main' reads 'origin/main'. A ref outside refs/heads keeps
  // its full name.
  const branch = `${remote}/${remoteRef.replace(/^refs\/heads\//, '')}`
  return confirm({
    title: t('rightSidebar.review.push.forceTitle', { branch }),
    description: (
      <span className={styles.loss}>
        <span>{t('rightSidebar.review.push.forceText', { count: lostCount })}</span>
        <LostList items={lostCommits}>
          {({ oid, subject }) => (
            <span key={oid} className={styles.lostFile}>
              <code>{oid.slice(0, 7)}</code>
              <span className={styles.lostPath}>{subject}</span>
            </span>
          )}
        </LostList>
        {lostCount > lostCommits.length && (
          <span>{t('rightSidebar.review.discard.more', { count: lostCount - lostCommits.length })}</span>
        )}
      </span>
    ),
    confirmText: t('rightSidebar.review.push.forceConfirm'),
    destructive: true,
  })
}
