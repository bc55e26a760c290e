import { useEffect, useRef } from 'react'
import styles from './FileTree.module.css'

interface NameFieldProps {
  readonly label: string
  readonly name: string
  /** Null when the user thinks better of it. */
  readonly onDone: (name: string | null) => void
}

/** Where an entry gets its name, in its own row. */
export function NameField({ label, name, onDone }: NameFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const isDone = useRef(false)
  useEffect(() => {
    // After the menu that led here has given its focus back.
    const frame = requestAnimationFrame(() => {
      field.current?.focus()
      const dot = name.lastIndexOf('.')
      field.current?.setSelectionRange(0, dot > 0 ? dot : name.length)
    })
    return () => cancelAnimationFrame(frame)
  }, [name])
  const finish = (wanted: string | null) => {
    if (isDone.current) return
    isDone.current = true
    const trimmed = wanted?.trim()
    onDone(trimmed && trimmed !== name ? trimmed : null)
  }
  return (
    <input
      ref={field}
      aria-label={label}
      className={styles.field}
      defaultValue={name}
      spellCheck={false}
      autoComplete="off"
      onBlur={({ currentTarget }) => finish(currentTarget.value)}
      onKeyDown={(event) => {
        if (event.nativeEvent.isComposing) return
        if (event.key === 'Enter') finish(event.currentTarget.value)
        else if (event.key === 'Escape') finish(null)
        else return
        event.preventDefault()
        event.stopPropagation()
      }}
    />
  )
}
