import { ArrowLeft } from 'lucide-react'
import { type ReactNode, useEffect, useRef } from 'react'
import { IconButton } from '../../ui/IconButton'
import styles from './providers.module.css'

export interface SubpageHeaderProps {
  readonly title: string
  readonly text?: ReactNode
  readonly mark?: ReactNode
  readonly backLabel: string
  readonly onBack: () => void
  readonly children?: ReactNode
}

/** The way back, what this is about, and what can be done with it. */
export function SubpageHeader({ title, text, mark, backLabel, onBack, children }: SubpageHeaderProps) {
  const heading = useRef<HTMLHeadingElement>(null)
  // The keyboard goes on from here, unless a field of the page has taken the focus.
  useEffect(() => {
    if (document.activeElement === document.body) heading.current?.focus()
  }, [])
  return (
    <header className={styles.subpageHeader}>
      <IconButton label={backLabel} icon={<ArrowLeft size={16} />} onClick={onBack} />
      {mark}
      <div className={styles.words}>
        <h2 ref={heading} tabIndex={-1} className={styles.subpageTitle}>
          {title}
        </h2>
        {text && <p className={styles.note}>{text}</p>}
      </div>
      {children}
    </header>
  )
}
