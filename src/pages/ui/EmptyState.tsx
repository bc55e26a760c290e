import type { ReactNode } from 'react'
import { classNames } from './classNames'
import styles from './EmptyState.module.css'

export interface EmptyStateProps {
  readonly icon?: ReactNode
  readonly title: string
  readonly text?: ReactNode
  readonly actions?: ReactNode
  /** For a narrow place such as a sidebar. */
  readonly compact?: boolean
}

/** What a place shows while there is nothing in it: what will be here and how to get there. */
export function EmptyState({ icon, title, text, actions, compact = false }: EmptyStateProps) {
  return (
    <div className={classNames(styles.empty, compact && styles.compact)}>
      {icon && <span className={styles.icon}>{icon}</span>}
      <h2 className={styles.title}>{title}</h2>
      {text && <p className={styles.text}>{text}</p>}
      {actions && <div className={styles.actions}>{actions}</div>}
    </div>
  )
}
