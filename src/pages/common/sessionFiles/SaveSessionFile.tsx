/*
 * Asks for an optional password and has the host save a session as a file. FormDialog is given
 * save and explain: a result other than 'saved' is thrown as NotSaved, and explain turns that into
 * the problems to show. While the host works, the password field is disabled and the progress is
 * visible.
 */
import { baseName } from '@marnu/maker-shared/paths'
import { useState } from 'react'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { TextField } from '../../ui/Field'
import { FormDialog, type FormProblems } from '../../ui/FormDialog'
import { notices } from '../../ui/notices'
import { showInFolder } from '../showInFolder'
import { FileProgress } from './FileProgress'
import styles from './sessionFiles.module.css'

const { sessionShare } = hostBridge.localDb

interface SaveSessionFileProps {
  readonly sessionId: string
  readonly title: string
  readonly onClosed: () => void
}

/** The dialog stays: the user can still do something about it. */
class NotSaved extends Error {
  /**
   * True when the host answered 'busy', the one result that gets a message of its own.
   */
  constructor(readonly isBusy: boolean) {
    super('not saved')
  }
}

export function SaveSessionFile({ sessionId, title, onClosed }: SaveSessionFileProps) {
  const t = useText()
  const [password, setPassword] = useState('')
  const [problems, setProblems] = useState<FormProblems<never>>({})
  const [isSaving, setSaving] = useState(false)

  // An empty password goes to the host as null.
  const save = async () => {
    setSaving(true)
    try {
      const saved = await sessionShare.save({ sessionId, password: password || null })
      if (saved.kind !== 'saved') throw new NotSaved(saved.kind === 'busy')
      notices.success(t('sessionFiles.saved', { name: baseName(saved.path) }), {
        label: t('sessionFiles.show'),
        onSelect: () => void showInFolder(saved.path),
      })
    } finally {
      // Failures pass here too; otherwise the password field would stay disabled after the first
      // one.
      setSaving(false)
    }
  }

  return (
    <FormDialog
      title={t('sessionFiles.saveTitle', { title })}
      width={460}
      cancelText={t('ui.cancel')}
      saveText={t('sessionFiles.save')}
      problems={problems}
      onProblems={setProblems}
      check={() => ({})}
      save={save}
      explain={(failure) => {
        // Undefined marks a failure that this dialog has no words for, such as a rejected call.
        if (!(failure instanceof NotSaved)) return undefined
        // A result that is neither 'saved' nor 'busy' yields an empty object, so no problem is
        // named.
        return failure.isBusy ? { other: t('sessionFiles.busy') } : {}
      }}
      onClosed={() => {
        // The host's work doesn't hang on this dialog, so closing it midway has to cancel the
        // saving explicitly.
        if (isSaving) void sessionShare.cancel()
        onClosed()
      }}
    >
      <p className={styles.text}>{t('sessionFiles.saveText')}</p>
      <TextField
        type="password"
        autoComplete="new-password"
        label={t('sessionFiles.password')}
        hint={t('sessionFiles.newPasswordHint')}
        value={password}
        disabled={isSaving}
        onValueChange={setPassword}
      />
      {isSaving && <FileProgress label={t('sessionFiles.saving')} />}
    </FormDialog>
  )
}
