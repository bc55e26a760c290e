import ResourceUsageBody from '../panels/resources/index'
import { useText } from '../texts'
import { useTitle } from './useTitle'
import styles from './windows.module.css'

/** What the app and its agents use of this computer, in a window beside the main one. */
export function UsageWindow() {
  const t = useText()
  useTitle([t('rightSidebar.resourceUsage.title')])
  return (
    <main className={styles.window}>
      <ResourceUsageBody />
    </main>
  )
}
