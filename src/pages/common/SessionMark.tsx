import type { ReactNode } from 'react'
import { Tooltip } from '../ui/Tooltip'
import styles from './SessionMark.module.css'

interface SessionMarkProps {
  readonly icon: ReactNode
  readonly text: string
  /** What stands beside the icon, where the whole text is too long for it. */
  readonly name?: string
  readonly onClick: () => void
}

/** Says beside the title of a session what is special about it. */
export function SessionMark({ icon, text, name = text, onClick }: SessionMarkProps) {
  return (
    <Tooltip text={text}>
      <button type="button" className={styles.mark} aria-label={text} onClick={onClick}>
        {icon}
        <span>{name}</span>
      </button>
    </Tooltip>
  )
}
