/*
 * Draws the bar for the chosen lines: their number as a status, a button for each action and one
 * that clears the choice. It keeps no state of its own. The buttons show a short verb in place of
 * the label that the action carries, and their run needs no lines passed to it.
 */
import { X } from 'lucide-react'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { IconButton } from '../../../ui/IconButton'
import type { RowAction } from '../list/DiffList'
import styles from './writing.module.css'

interface ChosenLinesBarProps {
  readonly count: number
  readonly actions: readonly RowAction[]
  readonly onClear: () => void
}

/** What can be done with the chosen lines, also when they have been scrolled away. */
export function ChosenLinesBar({ count, actions, onClear }: ChosenLinesBarProps) {
  const t = useText()
  return (
    <div className={styles.chosen}>
      <span role="status">{t('rightSidebar.review.chosenLines', { count })}</span>
      <span className={styles.space} />
      {actions.map(({ id, run }) => (
        <Button key={id} size="small" onClick={run}>
          {t(`rightSidebar.review.verbs.${id}`)}
        </Button>
      ))}
      <IconButton label={t('rightSidebar.review.clearChoice')} icon={<X size={14} />} onClick={onClear} />
    </div>
  )
}
