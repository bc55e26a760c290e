import { type FormEvent, type ReactNode, useId, useState } from 'react'
import { describeFailure } from '../texts'
import { Button } from './Button'
import { Dialog } from './Dialog'
import styles from './FormDialog.module.css'
import { useDialogExit } from './useDialogExit'

/** What is wrong, by the field that it is about. */
export type FormProblems<Field extends string> = { readonly [Name in Field | 'other']?: string }

interface FormDialogProps<Field extends string> {
  readonly title: string
  readonly width: number
  readonly cancelText: string
  readonly saveText: string
  /** The fields tell of theirs, the dialog of the others. */
  readonly problems: FormProblems<Field>
  readonly onProblems: (problems: FormProblems<Field>) => void
  /** Looks at what the user has written before it is saved. */
  readonly check: () => FormProblems<Field>
  readonly save: () => Promise<void>
  /** Names the field that a failure is about, where it is about one. */
  readonly explain?: (failure: unknown) => FormProblems<Field> | undefined
  readonly onClosed: () => void
  readonly children: ReactNode
}

/** A form in a dialog, which closes once all of it is saved. */
export function FormDialog<Field extends string>(props: FormDialogProps<Field>) {
  const { title, width, cancelText, saveText, problems, onProblems, onClosed } = props
  const exit = useDialogExit()
  const formId = useId()
  const [isSaving, setSaving] = useState(false)

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    const found = props.check()
    onProblems(found)
    if (isSaving || Object.keys(found).length) return
    setSaving(true)
    try {
      await props.save()
      exit.close(onClosed)
    } catch (failure) {
      onProblems(props.explain?.(failure) ?? ({ other: describeFailure(failure) } as FormProblems<Field>))
    }
    setSaving(false)
  }

  return (
    <Dialog
      exit={exit}
      title={title}
      width={width}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{cancelText}</Button>
          <Button variant="primary" type="submit" form={formId} busy={isSaving}>
            {saveText}
          </Button>
        </>
      }
    >
      <form id={formId} className={styles.form} onSubmit={submit} onChange={() => onProblems({})} noValidate>
        {props.children}
        {problems.other && (
          <p role="alert" className={styles.problem}>
            {problems.other}
          </p>
        )}
      </form>
    </Dialog>
  )
}
