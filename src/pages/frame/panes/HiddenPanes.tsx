/*
 * Renders a button with the position of the pane in use, such as 2/3, and a menu that lists the
 * panes by title and hands the chosen one to `onShow`. It keeps no choice of its own: `inUseKey`
 * sets both the number and the check mark, so the caller must pass the new key.
 */
import { Columns2 } from 'lucide-react'
import { sessionStore } from '../../stores/sessions'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Menu, type MenuEntry } from '../../ui/Menu'
import { NEW_SESSION, type SessionPane } from './paneTree'
import styles from './SessionPanes.module.css'

interface HiddenPanesProps {
  readonly panes: readonly SessionPane[]
  readonly inUseKey: string
  readonly onShow: (pane: SessionPane) => void
}

/** The way to the other panes, where there is room for one alone. */
export function HiddenPanes({ panes, inUseKey, onShow }: HiddenPanesProps) {
  const t = useText()
  // Counts from one; a key that matches no pane gives 0.
  const place = panes.findIndex(({ key }) => key === inUseKey) + 1
  const label = t('workspace.showOtherPane', { place, count: panes.length })
  // An empty title gets the untitled label too, not just a missing row.
  const titleOf = ({ sessionId }: SessionPane) =>
    sessionId === NEW_SESSION
      ? t('sidebar.newSession')
      : sessionStore.getSnapshot(sessionId).row?.title || t('sessionList.untitled')
  const entries = (): readonly MenuEntry[] => [
    { kind: 'heading', label: t('workspace.tooSmallForPanes') },
    ...panes.map((pane) => ({
      label: titleOf(pane),
      checked: pane.key === inUseKey,
      onSelect: () => onShow(pane),
    })),
  ]
  return (
    <Menu align="end" entries={entries}>
      <Button
        size="small"
        variant="quiet"
        className={styles.hidden}
        aria-label={label}
        title={label}
        icon={<Columns2 size={14} />}
      >
        {place}/{panes.length}
      </Button>
    </Menu>
  )
}
