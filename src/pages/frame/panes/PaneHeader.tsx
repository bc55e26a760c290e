import { Ellipsis, X } from 'lucide-react'
import type { Ref } from 'react'
import { useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import { IconButton } from '../../ui/IconButton'
import { Menu } from '../../ui/Menu'
import { sessionDragHandle } from '../sidebar/sessionWindow'
import styles from './SessionPanes.module.css'
import type { Span } from './useHeaderSpan'

export interface PaneActions {
  readonly close: () => void
  readonly closeOthers: () => void
  readonly swapWithNext: () => void
}

interface PaneHeaderProps {
  /** Null: a new session is being composed. */
  readonly sessionId: string | null
  /** Given, it stands in the window's own header, between its buttons. */
  readonly span: Span | undefined
  readonly slotRef: Ref<HTMLElement>
  readonly actions: PaneActions
}

/** Names a pane among others. It is the handle by which the pane can be dragged to another place. */
export function PaneHeader({ sessionId, span, slotRef, actions }: PaneHeaderProps) {
  const t = useText()
  return (
    <div
      className={classNames(styles.header, span && styles.upper)}
      style={span && { ...span, paddingLeft: span.left ? 6 : undefined }}
      {...(sessionId && sessionDragHandle({ id: sessionId }))}
    >
      <section ref={slotRef} className={styles.slot}>
        {!sessionId && <h1 className={styles.newSession}>{t('sidebar.newSession')}</h1>}
      </section>
      <Menu
        align="end"
        entries={[
          { label: t('workspace.swapWithNext'), onSelect: actions.swapWithNext },
          { label: t('workspace.closeOthers'), onSelect: actions.closeOthers },
        ]}
      >
        <IconButton label={t('workspace.paneMenu')} icon={<Ellipsis size={15} />} />
      </Menu>
      <IconButton label={t('workspace.closePane')} icon={<X size={15} />} onClick={actions.close} />
    </div>
  )
}
