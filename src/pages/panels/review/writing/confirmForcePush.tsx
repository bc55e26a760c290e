import type { PushResult } from '@marnu/maker-shared/channels'
import type { Translate } from '../../../texts'
import { confirm } from '../../../ui/confirm'
import styles from './writing.module.css'

const MAX_NAMED = 8

/** Tells that the remote branch has commits to merge first, names them, and asks before they are replaced. */
export function confirmForcePush(
  { remote, remoteRef, lostCount, lostCommits }: Extract<PushResult, { kind: 'needs-force' }>,
  t: Translate,
): Promise<boolean> {
  const branch = `${remote}/${remoteRef.replace(/^refs\/heads\//, '')}`
  const named = lostCommits.slice(0, MAX_NAMED)
  return confirm({
    title: t('rightSidebar.review.push.forceTitle', { branch }),
    description: (
      <span className={styles.loss}>
        <span>{t('rightSidebar.review.push.forceText', { count: lostCount })}</span>
        {named.map(({ oid, subject }) => (
          <span key={oid} className={styles.lostFile}>
            <code>{oid.slice(0, 7)}</code>
            <span className={styles.lostPath}>{subject}</span>
          </span>
        ))}
        {lostCount > named.length && (
          <span>{t('rightSidebar.review.discard.more', { count: lostCount - named.length })}</span>
        )}
      </span>
    ),
    confirmText: t('rightSidebar.review.push.forceConfirm'),
    destructive: true,
  })
}
