import { Users } from 'lucide-react'
import { isOffered, sessionPlaces } from '../../host'
import { inUse } from '../../stores/inUse'
import { useText } from '../../texts'
import { Tooltip } from '../../ui/Tooltip'
import { useStore } from '../../ui/useStore'
import { sharing, useSharedSession } from './sharing'

interface GuestMarkProps {
  readonly sessionId: string
  readonly title: string | null
  readonly className: string | undefined
}

/** Says that others are in the session, too. Nobody is asked before the user has let somebody in. */
export function GuestMark(props: GuestMarkProps) {
  const isSharing = useStore(inUse(), ({ sharing: isOn }) => isOn)
  const isElsewhere = sessionPlaces.deviceOf(props.sessionId) !== undefined
  const canAsk = (isSharing || isElsewhere) && isOffered(props.sessionId, ({ sharedTasks }) => sharedTasks.read)
  return canAsk ? <Mark {...props} /> : null
}

function Mark({ sessionId, title, className }: GuestMarkProps) {
  const t = useText()
  const { answer } = useSharedSession(sessionId)
  if (!answer?.guests.length) return null
  const text = t('devices.share.mark', { count: answer.guests.length })
  return (
    <Tooltip text={text}>
      <button
        type="button"
        className={className}
        aria-label={text}
        onClick={() => sharing.open({ id: sessionId, title })}
      >
        <Users size={14} />
        <span>{text}</span>
      </button>
    </Tooltip>
  )
}
