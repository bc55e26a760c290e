/*
 * Puts a plug-in's panel under a header with its name and two buttons, one that moves it into a
 * window and one that closes it. Whether the pane stays is up to its owner: both ways out end in
 * onClose.
 */
import type { GhostPages } from '@marnu/maker-shared/ghosts/pages'
import { AppWindow, X } from 'lucide-react'
import { tellFailure } from '../../common/tellFailure'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { GhostFrame } from './GhostFrame'
import styles from './ghosts.module.css'

interface GhostPaneProps {
  readonly ghost: GhostPages
  /** The user has just opened it. */
  readonly takesFocus: boolean
  readonly onClose: () => void
}

/** A plug-in's panel in a pane beside the conversations, whichever of them is open. */
export function GhostPane({ ghost: { key, name }, takesFocus, onClose }: GhostPaneProps) {
  const t = useText()
  const moveOut = () =>
    tellFailure(async () => {
      await hostBridge.ghostPages.openWindow(key)
      // Reached only once the host has opened the window. If that call rejects, the pane stays
      // where it is.
      onClose()
    })
  return (
    <div className={styles.pane} data-ghost-pane={key}>
      <header className={styles.header}>
        <h2>{visibleText(name)}</h2>
        <IconButton
          label={t('rightSidebar.tabs.detach')}
          icon={<AppWindow size={15} />}
          onClick={() => void moveOut()}
        />
        <IconButton label={t('ghostPages.closePanel')} icon={<X size={15} />} onClick={onClose} />
      </header>
      <GhostFrame ghostKey={key} page="panel" takesFocus={takesFocus} />
    </div>
  )
}
