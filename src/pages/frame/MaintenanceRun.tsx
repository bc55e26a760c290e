/*
 * Shows the progress of a slimming run in the main window and tells its outcome once. Progress
 * events fill the state that draws the dialog; the promise of takeOutcome ends it, whether it
 * resolves or fails. An empty outcome is passed over without a notice.
 */
import type { SlimmingOutcome, SlimmingProgress } from '@marnu/maker-shared/channels'
import { AlertDialog } from 'radix-ui'
import { useEffect, useState } from 'react'
import { showInFolder } from '../common/showInFolder'
import { hostBridge } from '../host'
import { sizeLabel } from '../sizeLabels'
import { translate, useText } from '../texts'
import { Button } from '../ui/Button'
import { notices } from '../ui/notices'
import { Spinner } from '../ui/Spinner'
import { isMainWindow } from './boot/isMainWindow'
import styles from './MaintenanceRun.module.css'

const { onProgress, cancel, takeOutcome } = hostBridge.localDb.maintenanceRun

/** While the app starts, the sessions may first have to become smaller: the user had asked for it. */
export function MaintenanceRun() {
  const [progress, setProgress] = useState<SlimmingProgress>()
  useEffect(() => {
    if (!isMainWindow) return
    // Progress that arrives after the outcome must not open the dialog again. A plain variable is
    // enough, because both callbacks close over the same one.
    let isOver = false
    const stop = onProgress((next) => !isOver && setProgress(next))
    // Answered once the sessions can be read.
    takeOutcome()
      .then((outcome) => outcome && tell(outcome))
      .catch(() => {}) // the app has told why it has no sessions
      .finally(() => {
        isOver = true
        // Without progress nothing is drawn, which is the only way the dialog closes.
        setProgress(undefined)
      })
    return stop
  }, [])
  return progress && <Running progress={progress} />
}

/**
 * Held open without a handler for closing, so Escape doesn't take it away. Cancelling only asks
 * the host; the box stays until the outcome has come.
 */
function Running({ progress: { phase, progress, cancellable } }: { readonly progress: SlimmingProgress }) {
  const t = useText()
  // Progress is a fraction: 0.42 becomes 42 percent, written in the user's locale. At 0 the number
  // is left out and only the spinner and the phase are seen.
  const percent = new Intl.NumberFormat(undefined, { style: 'percent' }).format(progress)
  return (
    <AlertDialog.Root open>
      <AlertDialog.Portal>
        <AlertDialog.Overlay className={styles.overlay}>
          <AlertDialog.Content data-blocks-shortcuts className={styles.box}>
            <AlertDialog.Title className={styles.title}>{t('storage.slimming.running')}</AlertDialog.Title>
            <AlertDialog.Description className={styles.text}>
              {t('storage.slimming.runningText')}
            </AlertDialog.Description>
            <div className={styles.state}>
              <Spinner />
              <span aria-live="polite">{t(`storage.slimming.phases.${phase}`)}</span>
              <span className={styles.percent}>{progress > 0 && percent}</span>
              {cancellable && <Button onClick={() => cancel()}>{t('ui.cancel')}</Button>}
            </div>
          </AlertDialog.Content>
        </AlertDialog.Overlay>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  )
}

function tell(outcome: SlimmingOutcome): void {
  if (outcome.status === 'failed') {
    notices.error(translate(`storage.slimming.failures.${outcome.reason}`))
    return
  }
  // Only an outcome that hasn't failed has these two, so the failure must return first.
  const { reclaimedBytes, backupPath } = outcome
  const size = sizeLabel(reclaimedBytes)
  // Without a backup there is no folder to show, and the notice gets no button.
  if (backupPath === null) {
    notices.success(translate('storage.slimming.done', { size }))
    return
  }
  notices.success(translate('storage.slimming.doneWithCopy', { size }), {
    label: translate('storage.slimming.showCopy'),
    onSelect: () => void showInFolder(backupPath),
  })
}
