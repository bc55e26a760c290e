/*
 * Shows the panel of one plug-in in a window of its own, chosen by a key in the window's address.
 * The same key finds the name for the title, tells the frame what to show, and tells the host
 * which window to close.
 */
import { PanelRight } from 'lucide-react'
import { tellFailure } from '../common/tellFailure'
import { visibleText } from '../common/visibleText'
import { hostBridge } from '../host'
import { GhostFrame } from '../panels/ghosts'
import { ghostPages } from '../stores/ghostPages'
import { useText } from '../texts'
import { Button } from '../ui/Button'
import { useStore } from '../ui/useStore'
import { useTitle } from './useTitle'
import styles from './windows.module.css'

const ghostKey = new URLSearchParams(window.location.search).get('ghostPanelWindow') ?? ''

/** The panel of one plug-in, beside the main window. */
export function GhostPanelWindow() {
  const t = useText()
  // The list may be missing or lack this key; the name is then undefined and the title falls back
  // to the general text.
  const name = useStore(ghostPages, (pages) => pages?.find(({ key }) => key === ghostKey)?.name)
  useTitle([visibleText(name ?? t('ghostPages.panel'))])
  return (
    <main className={styles.window}>
      <div className={styles.bar}>
        <Button
          size="small"
          icon={<PanelRight size={14} />}
          onClick={() => void tellFailure(() => hostBridge.ghostPages.closeWindow(ghostKey))}
        >
          {t('rightSidebar.tabs.attach')}
        </Button>
      </div>
      <GhostFrame ghostKey={ghostKey} page="panel" takesFocus />
    </main>
  )
}
