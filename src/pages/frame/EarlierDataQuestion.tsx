/*
 * In the main window, turns the host's migration phase into either a dialog or a notice. The state
 * read at mount and every later change go through the same function, so a phase reached before
 * mounting is handled too. The dialog stands only while the phase is 'confirming'; an answer takes
 * it away here and then goes to the host.
 */
import type { LegacyMigrationPhase } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { hostBridge } from '../host'
import { translate, useText } from '../texts'
import { Button } from '../ui/Button'
import { Dialog } from '../ui/Dialog'
import { notices } from '../ui/notices'
import { useDialogExit } from '../ui/useDialogExit'
import { isMainWindow } from './boot/isMainWindow'

const { getState, onStateChanged, confirm, decline } = hostBridge.legacyMigration
const ignore = () => {} // a host that is ending

/** Asks whether the sessions of an earlier version come along. The app works meanwhile, and while they are copied. */
export function EarlierDataQuestion() {
  const [isAsked, setIsAsked] = useState(false)
  useEffect(() => {
    if (!isMainWindow) return
    const show = (phase: LegacyMigrationPhase) => {
      setIsAsked(phase === 'confirming')
      if (phase !== 'done' && phase !== 'failed') return
      if (phase === 'done') notices.success(translate('earlierData.done'))
      else notices.error(translate('earlierData.failed'))
      // The same call as the dialog's primary button, sent here after the notice of how it ended.
      confirm().catch(ignore)
    }
    const stop = onStateChanged(({ phase }) => show(phase))
    // Read after subscribing, so that a change in between isn't missed.
    getState().then(({ phase }) => show(phase), ignore)
    return stop
  }, [])
  return isAsked && <Question onSettled={() => setIsAsked(false)} />
}

function Question({ onSettled }: { readonly onSettled: () => void }) {
  const t = useText()
  const exit = useDialogExit()
  const answer = (send: () => Promise<void>) =>
    exit.close(() => {
      onSettled()
      // Sent without waiting: the question is gone by then, whatever the host replies.
      send().catch(ignore)
    })
  return (
    <Dialog
      exit={exit}
      title={t('earlierData.title')}
      description={t('earlierData.text')}
      // Who only closes it is asked again by the next start.
      onDismissed={onSettled}
      actions={
        <>
          <Button onClick={() => answer(decline)}>{t('earlierData.decline')}</Button>
          <Button variant="primary" onClick={() => answer(confirm)}>
            {t('earlierData.confirm')}
          </Button>
        </>
      }
    />
  )
}
