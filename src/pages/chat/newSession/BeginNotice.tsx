/*
 * Shows a waiting notice with a button to take the session back, as long as beginsElsewhere holds
 * the session, and nothing otherwise.
 */
import { linkedDevices, sessionPlaces } from '../../host'
import { beginsElsewhere } from '../../stores/sessions'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { useStore } from '../../ui/useStore'
import styles from './BeginNotice.module.css'

interface BeginNoticeProps {
  readonly sessionId: string
  readonly onTakenBack: () => void
}

/** The computer on which a session begins doesn't answer in the middle of it. */
export function BeginNotice({ sessionId, onTakenBack }: BeginNoticeProps) {
  const t = useText()
  const isWaiting = useStore(beginsElsewhere, (waiting) => waiting.has(sessionId))
  // The computer is looked up again when the store changes; if it isn't found, a general wording
  // stands for its name.
  const computer = useStore(linkedDevices, () => linkedDevices.find(sessionPlaces.deviceOf(sessionId)))
  // Must stay below the hooks, which React needs to run in the same order at each render.
  if (!isWaiting) return null
  return (
    <div className={styles.notice}>
      <p role="status">{t('devices.begin.waiting', { name: computer?.name ?? t('devices.notice.someComputer') })}</p>
      <Button size="small" onClick={onTakenBack}>
        {t('devices.notice.takeBack')}
      </Button>
    </div>
  )
}
