import { useText } from '../texts'
import { Button } from '../ui/Button'
import { Dialog } from '../ui/Dialog'
import { useDialogExit } from '../ui/useDialogExit'

interface UnsavedQuestionProps {
  readonly text: string
  readonly goOnText: string
  readonly saveText: string
  /** False when it could not be saved, or should not be after all. */
  readonly save: () => Promise<boolean>
  readonly onAnswer: (mayGoOn: boolean) => void
}

/** Asked before text that isn't saved goes out of sight. It is kept. */
export function UnsavedQuestion({ text, goOnText, saveText, save, onAnswer }: UnsavedQuestionProps) {
  const t = useText()
  const exit = useDialogExit()
  return (
    <Dialog
      exit={exit}
      title={t('ccAgent.workdirBrowse.confirmSwitchAway.title')}
      description={text}
      onDismissed={() => onAnswer(false)}
      actions={
        <>
          <Button onClick={() => exit.close(() => onAnswer(false))}>{t('ui.cancel')}</Button>
          <Button onClick={() => exit.close(() => onAnswer(true))}>{goOnText}</Button>
          <Button variant="primary" onClick={() => exit.close(() => void save().then(onAnswer))}>
            {saveText}
          </Button>
        </>
      }
    />
  )
}
