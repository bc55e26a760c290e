/*
 * Draws the bar for marked sessions: their number, and icon buttons that pass the click to the
 * caller's callbacks. It keeps no state, so the caller decides what the count covers and what an
 * action touches.
 */
import { Archive, ArchiveRestore, Trash2, X } from 'lucide-react'
import { useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import styles from './ChosenSessions.module.css'

interface ChosenSessionsProps {
  readonly count: number
  /**
   * Archive and restore each show up only when their callback is given; delete and clear need
   * nothing but a count above 0.
   */
  readonly onArchive?: () => void
  readonly onRestore?: () => void
  readonly onDelete: () => void
  readonly onClear: () => void
}

/** Stands below the list while several sessions are marked, and does something with all of them. */
export function ChosenSessions({ count, onArchive, onRestore, onDelete, onClear }: ChosenSessionsProps) {
  const t = useText()
  // At 0 the status span stays mounted and empty, because screen readers announce changes in a
  // live region that is already there.
  return (
    <div className={count ? styles.bar : undefined}>
      <span role="status" className={styles.count}>
        {count ? t('arrangement.many.count', { count }) : ''}
      </span>
      {count > 0 && (
        <>
          {onArchive && (
            <IconButton label={t('sessionList.archive')} icon={<Archive size={15} />} onClick={onArchive} />
          )}
          {onRestore && (
            <IconButton label={t('sessionList.restore')} icon={<ArchiveRestore size={15} />} onClick={onRestore} />
          )}
          <IconButton label={t('sessionList.delete')} icon={<Trash2 size={15} />} onClick={onDelete} />
          <IconButton label={t('arrangement.many.clear')} icon={<X size={15} />} onClick={onClear} />
        </>
      )}
    </div>
  )
}
