import { type ReactNode, useId } from 'react'
import { classNames } from './classNames'
import styles from './SettingRow.module.css'
import type { RowProps } from './useRowOrder'

/** Rows that belong together, on one card below their title. */
export function SettingGroup({
  title,
  hint,
  action,
  children,
}: {
  readonly title?: string
  readonly hint?: string
  /** Stands at the end of the title's line. */
  readonly action?: ReactNode
  readonly children: ReactNode
}) {
  const id = useId()
  return (
    <section aria-labelledby={title ? id : undefined} data-setting={title} className={styles.group}>
      {(title || hint || action) && (
        <header className={styles.header}>
          <div className={styles.words}>
            {title && (
              <h2 id={id} className={styles.title}>
                {title}
              </h2>
            )}
            {hint && <p className={styles.hint}>{hint}</p>}
          </div>
          {action}
        </header>
      )}
      <div className={styles.card}>{children}</div>
    </section>
  )
}

export interface SettingRowProps {
  readonly label: ReactNode
  readonly hint?: ReactNode
  readonly error?: ReactNode
  /** For links and searches that lead to this row. */
  readonly id?: string
  /** What is seldom needed: in sight only while the pointer or the focus is in the row. */
  readonly actions?: ReactNode
  /** Of `useRowOrder`, for a row that has its place among others. */
  readonly order?: RowProps | undefined
  /** The control; it takes the id of the label as `aria-labelledby`. */
  readonly children: (labelId: string) => ReactNode
}

/** One setting: what it is on the left, its control on the right. */
export function SettingRow({ label, hint, error, id, actions, order, children }: SettingRowProps) {
  const labelId = useId()
  const note = error ?? hint
  return (
    <div id={id} data-setting={typeof label === 'string' ? label : undefined} className={styles.row} {...order}>
      <div className={styles.words}>
        <div id={labelId}>{label}</div>
        {note && (
          <p className={classNames(styles.note, Boolean(error) && styles.error)} role={error ? 'alert' : undefined}>
            {note}
          </p>
        )}
      </div>
      <div className={styles.control}>
        {actions && <span className={styles.actions}>{actions}</span>}
        {children(labelId)}
      </div>
    </div>
  )
}
