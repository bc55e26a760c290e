/*
 * Shows a mark and a restore button for an archived session, and nothing for one in another state.
 */
import { ArchiveRestore } from 'lucide-react'
import { isGuestIn } from '../host'
import { useSession } from '../stores/sessions'
import { useText } from '../texts'
import { Button } from '../ui/Button'
import styles from './ContentHeader.module.css'
import { restoreSession } from './sidebar/useSessionActions'

/** Tells that the open session was put away, and brings it back. */
export function ArchivedMark({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const row = useSession(sessionId, (state) => state.row)
  // A row that is not loaded yet has no status and ends here too, so below this line `row` is
  // known to exist.
  if (row?.status !== 'archived') return null
  // Guests see the mark but get no button.
  return (
    <>
      <span className={styles.archived}>{t('sessionList.isArchived')}</span>
      {!isGuestIn(sessionId) && (
        <Button size="small" icon={<ArchiveRestore size={14} />} onClick={() => restoreSession(row)}>
          {t('sessionList.restore')}
        </Button>
      )}
    </>
  )
}
