import { useEffect, useRef } from 'react'
import { useText } from '../texts'
import styles from './TitleField.module.css'

interface TitleFieldProps {
  readonly title: string
  readonly label?: string
  /** Null when the user has given the new title up. */
  readonly onDone: (title: string | null) => void
}

/** In the place of a name while the user changes it. */
export function TitleField({ title, label, onDone }: TitleFieldProps) {
  const t = useText()
  const field = useRef<HTMLInputElement>(null)
  const isDone = useRef(false)
  useEffect(() => field.current?.select(), [])
  const finish = (next: string | null) => {
    // Leaving the field by a key takes its focus away, too.
    if (isDone.current) return
    isDone.current = true
    onDone(next)
  }
  return (
    <input
      ref={field}
      className={styles.field}
      aria-label={label ?? t('sessionList.newTitle')}
      defaultValue={title}
      maxLength={200}
      onClick={(event) => event.stopPropagation()}
      onBlur={(event) => finish(event.currentTarget.value)}
      onKeyDown={(event) => {
        event.stopPropagation()
        if (event.nativeEvent.isComposing) return
        if (event.key === 'Enter') finish(event.currentTarget.value)
        if (event.key === 'Escape') finish(null)
      }}
    />
  )
}
