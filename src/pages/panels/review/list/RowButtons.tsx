import { IconButton } from '../../../ui/IconButton'
import type { RowAction } from './DiffList'
import styles from './list.module.css'

interface RowButtonsProps {
  readonly actions: readonly RowAction[]
  /** The Tab key leads from the list to the buttons of the row with the cursor. */
  readonly isCursor: boolean
}

export function RowButtons({ actions, isCursor }: RowButtonsProps) {
  if (!actions.length) return null
  return (
    <span className={styles.buttons}>
      {actions.map(({ id, label, icon, run }) => (
        <IconButton
          key={id}
          className={styles.button}
          label={label}
          icon={icon}
          tabIndex={isCursor ? 0 : -1}
          onClick={run}
        />
      ))}
    </span>
  )
}
