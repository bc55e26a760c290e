/*
 * Draws a short prompt with buttons to restart, to read the release notes or to put it off. Status
 * and version come from useUpdateStatus, and useUpdatePromptVisible decides from both whether
 * anything shows. Putting it off is noted for that version in updatePrompt.
 */
import { X } from 'lucide-react'
import { restartForUpdate } from '../../common/updates/checkForUpdates'
import { releaseNotes } from '../../common/updates/openReleaseNotes'
import { updatePrompt, useUpdatePromptVisible } from '../../common/updates/updatePrompt'
import { useUpdateStatus } from '../../common/updates/updateStatus'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { IconButton } from '../../ui/IconButton'
import styles from './UpdatePrompt.module.css'

/** Offers to install a version that is ready, where nothing is in its way. */
export function UpdatePrompt() {
  const t = useText()
  const { status, version = '' } = useUpdateStatus()
  const isVisible = useUpdatePromptVisible(status, version)
  // The outer box and the status paragraph are drawn even while there is nothing to say: screen
  // readers announce a change reliably only in a live region that was there before it.
  return (
    <div className={isVisible ? styles.prompt : undefined}>
      <p role="status" className={styles.text}>
        {isVisible && t('update.ready', { version })}
      </p>
      {isVisible && (
        <>
          <IconButton
            label={t('update.later')}
            icon={<X size={14} />}
            onClick={({ currentTarget }) => {
              // It vanishes with the focus on it.
              currentTarget.closest('nav')?.focus()
              // Comes after the focus has moved, since the button may be gone once the prompt is
              // dismissed.
              updatePrompt.dismiss(version)
            }}
          />
          <div className={styles.actions}>
            <Button size="small" onClick={() => void restartForUpdate(t)}>
              {t('update.restart')}
            </Button>
            <Button size="small" variant="quiet" onClick={() => releaseNotes.open(version)}>
              {t('update.whatsNew')}
            </Button>
          </div>
        </>
      )}
    </div>
  )
}
