/*
 * Builds labelled form controls that share one frame for label, hint and error. The frame makes
 * the ids and hands them to its control through a render function; the text field and the text
 * area spread them onto their element, so that assistive technology finds the label and the note.
 * Values stay with the owner: the controls only report what was typed, as a string.
 */
import { Eye, EyeOff } from 'lucide-react'
import { type ComponentProps, type ReactNode, useId, useState } from 'react'
import { useText } from '../texts'
import { classNames } from './classNames'
import styles from './Field.module.css'
import { IconButton } from './IconButton'

export interface FieldTexts {
  readonly label: ReactNode
  readonly hint?: ReactNode
  /** Takes the place of the hint. */
  readonly error?: ReactNode
}

interface FieldProps extends FieldTexts {
  /** The control; it takes the attributes that tie label, hint and error to it. */
  readonly children: (attributes: FieldAttributes) => ReactNode
}

/**
 * The two optional attributes are left out, not set to false or an empty id, when there is no note
 * or no error.
 */
export interface FieldAttributes {
  readonly id: string
  readonly 'aria-describedby'?: string
  readonly 'aria-invalid'?: boolean
}

/** A label above a control with a hint or an error below. */
export function Field({ label, hint, error, children }: FieldProps) {
  const id = useId()
  // The hint shows only while the error is null or undefined; both share one paragraph and
  // therefore one id.
  const note = error ?? hint
  // Derived from the control's id, which is unique to this field, so the reference in
  // `aria-describedby` meets only this note.
  const noteId = `${id}-note`
  return (
    <div className={styles.field}>
      <label htmlFor={id} className={styles.label}>
        {label}
      </label>
      {children({
        id,
        ...(note ? { 'aria-describedby': noteId } : {}),
        ...(error ? { 'aria-invalid': true } : {}),
      })}
      {note && (
        <p
          id={noteId}
          className={classNames(styles.note, Boolean(error) && styles.error)}
          role={error ? 'alert' : undefined}
        >
          {note}
        </p>
      )}
    </div>
  )
}

/**
 * What the frame sets itself is taken out of the native props, and `onChange` gives way to a
 * callback that gets the string instead of the event.
 */
type InputProps = Omit<ComponentProps<'input'>, 'id' | 'value' | 'onChange' | 'aria-invalid'> & {
  readonly value: string
  readonly onValueChange: (value: string) => void
}

export function TextField({ label, hint, error, ...input }: FieldTexts & InputProps) {
  // The frame's attributes come last, so they win over what the caller passed.
  return (
    <Field label={label} hint={hint} error={error}>
      {(attributes) => <TextInput {...input} {...attributes} />}
    </Field>
  )
}

/** The bare input, for places that have a label of their own. A password can be shown. */
export function TextInput({
  type = 'text',
  onValueChange,
  className,
  ...input
}: InputProps & Partial<FieldAttributes>) {
  const t = useText()
  // Belongs to this input alone and begins hidden each time it is mounted. It has an effect only
  // for the type `password`, since other types keep their own.
  const [shown, setShown] = useState(false)
  const isPassword = type === 'password'
  return (
    <span className={classNames(styles.control, className)}>
      <input
        spellCheck={false}
        autoComplete="off"
        {...input}
        type={isPassword && shown ? 'text' : type}
        onChange={(event) => onValueChange(event.currentTarget.value)}
        className={classNames(styles.input, isPassword && styles.withButton)}
      />
      {isPassword && (
        <IconButton
          className={styles.reveal}
          label={t(shown ? 'ui.hidePassword' : 'ui.showPassword')}
          icon={shown ? <EyeOff size={15} /> : <Eye size={15} />}
          onClick={() => setShown(!shown)}
        />
      )}
    </span>
  )
}

/**
 * The same frame around a native textarea. A caller may replace the four rows, as its props come
 * after them, but not the frame's attributes, the change handler or the class, which come later.
 */
export function TextArea({
  label,
  hint,
  error,
  onValueChange,
  ...input
}: FieldTexts &
  Omit<ComponentProps<'textarea'>, 'id' | 'value' | 'onChange'> & {
    readonly value: string
    readonly onValueChange: (value: string) => void
  }) {
  return (
    <Field label={label} hint={hint} error={error}>
      {(attributes) => (
        <textarea
          rows={4}
          {...input}
          {...attributes}
          onChange={(event) => onValueChange(event.currentTarget.value)}
          className={classNames(styles.input, styles.area)}
        />
      )}
    </Field>
  )
}
