/*
 * Asks under which name a previewed skill is to be taken in, and has the host import it. The
 * preview was made by the caller, so the dialog opens with its contents at hand. The name in the
 * field decides everything else: whether it is valid, whether it replaces a skill, and what the
 * button says.
 */
import type { SkillPreview } from '@marnu/maker-shared/channels'
import { isSkillName, toSkillName } from '@marnu/maker-shared/skillNames'
import { type FormEvent, useId, useState } from 'react'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { TextField } from '../../ui/Field'
import { useDialogExit } from '../../ui/useDialogExit'
import { useReading } from '../../ui/useReading'
import { SkillContents } from './SkillContents'
import { describeRefusal } from './skillRefusals'
import styles from './skills.module.css'

interface ImportDialogProps {
  /**
   * Handed on to the import just as it was previewed.
   */
  readonly source: string
  readonly preview: SkillPreview
  /** The names of the skills that are there. */
  readonly taken: readonly string[]
  readonly onClosed: () => void
}

/** Shows what a skill brings along before it is taken in. */
export function ImportDialog({ source, preview, taken, onClosed }: ImportDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const form = useId()
  // Just a proposal, made once from the preview's name. The user may change it, and an invalid one
  // shows its error at once.
  const [name, setName] = useState(toSkillName(preview.name))
  const [failure, setFailure] = useState<string>()
  const [isImporting, setImporting] = useState(false)
  const reading = useReading()
  // Worked out anew with each change of the name. With 'notes' taken, typing 'note' offers an
  // import and the next letter turns it into a replacement.
  const replaces = taken.includes(name)

  const bringIn = async (event: FormEvent) => {
    event.preventDefault()
    // The button isn't disabled for an invalid name, so the submit has to stop it here.
    if (isImporting || !isSkillName(name)) return
    setImporting(true)
    try {
      // Tells the host whether the user was shown that a skill gets replaced.
      const result = await hostBridge.skills.importFrom(source, name, replaces)
      // Leaves isImporting set while the dialog closes. Only a refusal or an error reaches the
      // reset below and allows another try.
      if (result.ok) return exit.close(onClosed)
      setFailure(describeRefusal(t, result))
    } catch (error) {
      setFailure(describeFailure(error))
    }
    setImporting(false)
  }
  return (
    <Dialog
      exit={exit}
      title={t('skills.importTitle')}
      description={<code className={styles.source}>{visibleText(source)}</code>}
      width={560}
      reading={reading}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('skills.cancel')}</Button>
          <Button variant="primary" type="submit" form={form} busy={isImporting} reading={reading}>
            {t(replaces ? 'skills.replace' : 'skills.import')}
          </Button>
        </>
      }
    >
      <form id={form} className={styles.form} onSubmit={bringIn} noValidate>
        <p>{visibleText(preview.description)}</p>
        <TextField
          label={t('skills.name')}
          hint={t(replaces ? 'skills.replacesHint' : 'skills.nameHint')}
          error={isSkillName(name) ? undefined : t('skills.failures.name')}
          value={name}
          onValueChange={setName}
        />
        <SkillContents preview={preview} />
      </form>
      {failure && (
        <p role="alert" className={styles.error}>
          {failure}
        </p>
      )}
    </Dialog>
  )
}
