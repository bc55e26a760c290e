/*
 * Puts the choice about unsaved work to the user and reports one boolean: whether the tab may
 * close. Cancelling or dismissing answers false, and closing without saving answers true. Saving
 * passes on what `save` resolves to, so a save that didn't work out keeps the tab open. The
 * buttons answer through the dialog's exit.
 */
import { visibleText } from '../../common/visibleText'
import type { UnsavedWork } from '../../rightPanels'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { useDialogExit } from '../../ui/useDialogExit'

interface UnsavedQuestionProps {
  readonly work: UnsavedWork
  /**
   * True means only that the tab may go, not that the text was saved.
   */
  readonly onAnswer: (mayClose: boolean) => void
}

/** Asked before a tab closes whose text isn't saved. The text is kept. */
export function UnsavedQuestion({ work: { name, save }, onAnswer }: UnsavedQuestionProps) {
  const t = useText()
  const exit = useDialogExit()
  return (
    <Dialog
      exit={exit}
      title={t('ccAgent.workdirBrowse.confirmSwitchAway.title')}
      description={t('rightSidebar.tabs.unsavedText', { name: visibleText(name) })}
      onDismissed={() => onAnswer(false)}
      actions={
        <>
          <Button onClick={() => exit.close(() => onAnswer(false))}>{t('ui.cancel')}</Button>
          <Button onClick={() => exit.close(() => onAnswer(true))}>{t('rightSidebar.tabs.closeUnsaved')}</Button>
          <Button variant="primary" onClick={() => exit.close(() => void save().then(onAnswer))}>
            {t('rightSidebar.tabs.saveAndClose')}
          </Button>
        </>
      }
    />
  )
}
