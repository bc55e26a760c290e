/*
 * Asks whether closing the window should quit the app or keep it running. The host's request opens
 * the question, the answer goes back through the control, and quitting also puts the closing
 * overlay up.
 */
import { useEffect, useState } from 'react'
import { type CloseBehavior, type CloseBehaviorControl, closeBehaviorControl } from '../common/closeBehavior'
import { describeFailure, useText } from '../texts'
import { Button } from '../ui/Button'
import { Dialog } from '../ui/Dialog'
import { notices } from '../ui/notices'
import { useDialogExit } from '../ui/useDialogExit'
import { ClosingOverlay } from './ClosingOverlay'

/**
 * Where there is no control, the optional calls below do nothing and the question never appears.
 */
const control = closeBehaviorControl()
/** If the app is still there after this long, it is not closing. */
const longestCloseMs = 15_000

/** Asks what closing the window means, when the host wants to know. */
export function CloseQuestion() {
  const [asked, setAsked] = useState(false)
  const [closing, setClosing] = useState(false)
  useEffect(() => control?.onRequested(() => setAsked(true)), [])
  // Takes the overlay away when the app has not closed in time, so that the window can be used
  // again. The cleanup drops the timer when closing ends sooner.
  useEffect(() => {
    if (!closing) return
    const timer = setTimeout(() => setClosing(false), longestCloseMs)
    return () => clearTimeout(timer)
  }, [closing])

  const decide = async (behavior: CloseBehavior) => {
    setAsked(false)
    // Set before the host is told, so the overlay is already up while the call runs. A failure
    // takes it down at once instead of after 15 seconds.
    setClosing(behavior === 'quit')
    try {
      await control?.set(behavior)
    } catch (failure) {
      setClosing(false)
      notices.error(describeFailure(failure))
    }
  }

  return (
    <>
      {asked && control && <Question control={control} onDecide={decide} onDismissed={() => setAsked(false)} />}
      <ClosingOverlay visible={closing} />
    </>
  )
}

interface QuestionProps {
  readonly control: CloseBehaviorControl
  readonly onDecide: (behavior: CloseBehavior) => void
  readonly onDismissed: () => void
}

function Question({ control, onDecide, onDismissed }: QuestionProps) {
  const t = useText()
  const exit = useDialogExit()
  // Reports from an effect, thus only once the question has been rendered.
  useEffect(() => {
    control.reportShown()
  }, [control])
  // The answer is passed to the dialog's exit as a callback, which leaves the moment of deciding
  // to it.
  const choose = (behavior: CloseBehavior) => exit.close(() => onDecide(behavior))
  return (
    <Dialog
      exit={exit}
      title={t('settings.windowBehavior.closePrompt.message')}
      description={t(`settings.windowBehavior.closePrompt.${control.stay === 'tray' ? 'detail' : 'linuxDetail'}`)}
      onDismissed={onDismissed}
      actions={
        <>
          <Button onClick={() => choose('quit')}>{t('settings.windowBehavior.closeBehavior.quit')}</Button>
          <Button variant="primary" onClick={() => choose(control.stay)}>
            {t(`settings.windowBehavior.closeBehavior.${control.stay}`)}
          </Button>
        </>
      }
    />
  )
}
