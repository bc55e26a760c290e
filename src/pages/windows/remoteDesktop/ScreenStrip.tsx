/*
 * Tells the user of this computer who is seeing or steering its screen, and has a button that asks
 * the host to stop that. The name comes from the state of the screen viewer; with no viewer the
 * status paragraph stays in place but is empty.
 */
import { ScreenShare } from 'lucide-react'
import { useScreenViewer } from '../../common/useScreenViewer'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { useTitle } from '../useTitle'
import styles from './ScreenStrip.module.css'

/** Stands above all windows while somebody sees this computer's screen. */
export function ScreenStrip() {
  const t = useText()
  useTitle([t('remoteDesktop.strip.title')])
  const { viewer } = useScreenViewer().state
  const key = viewer?.isControlling ? 'remoteDesktop.strip.controls' : 'remoteDesktop.strip.sees'
  return (
    <main className={styles.strip}>
      <ScreenShare size={16} className={styles.sign} />
      <p role="status" className={styles.text}>
        {viewer && t(key, { name: viewer.name })}
      </p>
      <Button size="small" onClick={() => void hostBridge.remoteDesktop.stop()}>
        {t('remoteDesktop.strip.stop')}
      </Button>
    </main>
  )
}
