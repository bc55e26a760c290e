import { type FormEvent, useState } from 'react'
import { bridgeOf } from '../../host'
import { useMarkdownPlace } from '../../markdown'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { TextField } from '../../ui/Field'
import { notices } from '../../ui/notices'
import { useDialogExit } from '../../ui/useDialogExit'
import styles from './planFile.module.css'
import { suggestPlanFile } from './suggestPlanFile'

/** Keeps a plan of the agent as a file of the project. */
export function KeepPlan({ plan }: { readonly plan: string }) {
  const t = useText()
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <Button variant="quiet" className={styles.keep} onClick={() => setOpen(true)}>
        {t('commands.plan.keep')}
      </Button>
      {isOpen && <PlanFileDialog plan={plan} onClosed={() => setOpen(false)} />}
    </>
  )
}

function PlanFileDialog({ plan, onClosed }: { readonly plan: string; readonly onClosed: () => void }) {
  const t = useText()
  const exit = useDialogExit()
  const { sessionId, workingDir } = useMarkdownPlace()
  const [path, setPath] = useState(() => suggestPlanFile(workingDir ?? '', plan))
  const [isBusy, setBusy] = useState(false)
  const [fault, setFault] = useState('')
  const save = async (event: FormEvent) => {
    event.preventDefault()
    // A dialog belongs to the form around the button that opened it, as far as the page's events go.
    event.stopPropagation()
    setBusy(true)
    try {
      const result = await bridgeOf(sessionId).maker.writePlanFile({ planFilePath: path.trim(), content: plan })
      if (result.success) {
        notices.success(t('commands.plan.saved', { path: path.trim() }))
        return exit.close(onClosed)
      }
      setFault(t('commands.plan.failed'))
    } catch (failure) {
      setFault(describeFailure(failure))
    }
    setBusy(false)
  }
  return (
    <Dialog
      exit={exit}
      title={t('commands.plan.title')}
      onDismissed={onClosed}
      width={520}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('ui.cancel')}</Button>
          <Button type="submit" form={FORM} variant="primary" busy={isBusy} disabled={!path.trim()}>
            {t('commands.plan.save')}
          </Button>
        </>
      }
    >
      <form id={FORM} onSubmit={(event) => void save(event)}>
        <TextField
          label={t('commands.plan.path')}
          hint={t('commands.plan.hint')}
          error={fault || undefined}
          value={path}
          onValueChange={setPath}
        />
      </form>
    </Dialog>
  )
}

const FORM = 'plan-file'
