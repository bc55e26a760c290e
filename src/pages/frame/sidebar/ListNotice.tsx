/*
 * Draws the notices that take the place of the session list, for an empty list and for one that
 * failed to load. Both go through ListNotice, which sets the compact form and the spacing.
 */
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState, type EmptyStateProps } from '../../ui/EmptyState'
import styles from './SessionList.module.css'

/** Stands at the top of the list's place, near what it talks about. */
export function ListNotice(props: EmptyStateProps) {
  // The props are spread after compact, so a caller that passes its own value for it wins.
  return (
    <div className={styles.notice}>
      <EmptyState compact {...props} />
    </div>
  )
}

export function NoSessions() {
  const t = useText()
  return <ListNotice title={t('sessionList.empty')} text={t('sessionList.emptyText')} />
}

export function NotLoaded({ failure, onRetry }: { readonly failure: unknown; readonly onRetry: () => void }) {
  const t = useText()
  return (
    <ListNotice
      title={t('sessionList.notLoaded')}
      text={describeFailure(failure)}
      actions={
        <Button size="small" onClick={onRetry}>
          {t('sessionList.tryAgain')}
        </Button>
      }
    />
  )
}
