/*
 * Marks a session that has guests with their number; a click opens the sharing dialog. GuestMark
 * first decides whether to ask at all, and only then mounts Mark, which reads the guests.
 */
import { Users } from 'lucide-react'
import { isOffered, sessionPlaces } from '../../host'
import { inUse } from '../../stores/inUse'
import { useText } from '../../texts'
import { useStore } from '../../ui/useStore'
import { SessionMark } from '../SessionMark'
import { sharing, useSharedSession } from './sharing'

interface GuestMarkProps {
  readonly sessionId: string
  readonly title: string | null
}

/** Says that others are in the session, too. Nobody is asked before the user has let somebody in. */
export function GuestMark(props: GuestMarkProps) {
  const isSharing = useStore(inUse(), ({ sharing: isOn }) => isOn)
  const isElsewhere = sessionPlaces.deviceOf(props.sessionId) !== undefined
  // A session on another device may be asked about even when sharing isn't in use here, but
  // reading must be offered for it in either case.
  const canAsk = (isSharing || isElsewhere) && isOffered(props.sessionId, ({ sharedTasks }) => sharedTasks.read)
  return canAsk ? <Mark {...props} /> : null
}

/**
 * A component of its own because hooks can't be called conditionally: useSharedSession runs only
 * once this is mounted.
 */
function Mark({ sessionId, title }: GuestMarkProps) {
  const t = useText()
  const { answer } = useSharedSession(sessionId)
  if (!answer?.guests.length) return null
  const text = t('devices.share.mark', { count: answer.guests.length })
  return <SessionMark icon={<Users size={14} />} text={text} onClick={() => sharing.open({ id: sessionId, title })} />
}
