import { visibleText } from '../../../common/visibleText'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { Dialog } from '../../../ui/Dialog'
import { useDialogExit } from '../../../ui/useDialogExit'
import type { OpenFile } from './OpenFile'

export interface PendingSwitch {
  readonly file: OpenFile
  readonly target: string
  readonly answer: (mayGoAhead: boolean) => void
}

/** Asked before another file takes the place of one with changes. What isn't saved is kept. */
export function SwitchQuestion({ file, target, answer }: PendingSwitch) {
  const t = useText()
  const exit = useDialogExit()
  return (
    <Dialog
      exit={exit}
      title={t('ccAgent.workdirBrowse.confirmSwitchAway.title')}
      description={t('ccAgent.workdirBrowse.confirmSwitchAway.descriptionSwitchFile', { path: visibleText(target) })}
      onDismissed={() => answer(false)}
      actions={
        <>
          <Button onClick={() => exit.close(() => answer(false))}>
            {t('ccAgent.workdirBrowse.confirmSwitchAway.cancel')}
          </Button>
          <Button onClick={() => exit.close(() => answer(true))}>
            {t('ccAgent.workdirBrowse.confirmSwitchAway.tertiary')}
          </Button>
          <Button variant="primary" onClick={() => exit.close(() => void file.save().then(answer))}>
            {t('ccAgent.workdirBrowse.confirmSwitchAway.saveAndSwitch')}
          </Button>
        </>
      }
    />
  )
}
