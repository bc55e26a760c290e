import { linkedDevices, sessionPlaces } from '../../host'
import { sendsElsewhere, useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { useStore } from '../../ui/useStore'
import styles from './WaitingInputs.module.css'

/** The computer of the session, or that of its agent, can't be reached, or has not answered to a message yet. */
export function ComputerNotice({
  sessionId,
  focusText,
}: {
  readonly sessionId: string
  readonly focusText: () => void
}) {
  const t = useText()
  const home = sessionPlaces.deviceOf(sessionId)
  const agentDeviceId = useSession(sessionId, ({ row }) => row?.agentDeviceId)
  // Of a session elsewhere only its own computer knows whether it can reach that of the agent.
  const deviceId = home ?? agentDeviceId
  const computer = useStore(linkedDevices, () => linkedDevices.find(deviceId))
  // Until then it may well be there.
  const isKnown = useStore(linkedDevices, ({ link, devices }) =>
    computer ? !computer.isUnsure : link?.linkStatus === 'stopped' || devices.length > 0,
  )
  const isClosed = useStore(linkedDevices, () => linkedDevices.isClosed(deviceId))
  const historyLoaded = useSession(sessionId, (state) => state.historyLoaded)
  const isWaiting = useStore(sendsElsewhere, (waiting) => waiting.has(sessionId))
  if (!deviceId || !(isWaiting || (isKnown && !computer?.isOnline))) return null
  const listed = linkedDevices.getSnapshot().devices.find((device) => device.deviceId === deviceId)
  const name = computer?.name ?? listed?.name ?? t('devices.notice.someComputer')
  const away = isClosed ? 'closed' : home ? (historyLoaded ? 'away' : 'notLoaded') : 'agentAway'
  return (
    <div className={styles.continuation}>
      <p role="status">{t(`devices.notice.${isWaiting ? 'waiting' : away}`, { name })}</p>
      {isWaiting && (
        <Button
          size="small"
          onClick={() => {
            sendsElsewhere.takeBack(sessionId)
            focusText()
          }}
        >
          {t('devices.notice.takeBack')}
        </Button>
      )}
    </div>
  )
}
