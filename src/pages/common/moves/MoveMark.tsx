/*
 * Shows a mark on a session that moves or has moved, and a click on it puts the session into
 * moveQuestion.
 */
import { MonitorUp } from 'lucide-react'
import { isOffered, linkedDevices } from '../../host'
import { useText } from '../../texts'
import { useStore } from '../../ui/useStore'
import { SessionMark } from '../SessionMark'
import { moveQuestion, useSessionMove } from './moves'

interface MoveMarkProps {
  readonly sessionId: string
  readonly title: string | null
}

/** Says that a session goes to another computer, or went there. Nobody is asked before there is one. */
export function MoveMark(props: MoveMarkProps) {
  const hasOthers = useStore(linkedDevices, ({ computers }) => computers.length > 0)
  // The check stands outside Mark because hooks can't be skipped: useSessionMove asks the host as
  // soon as Mark is mounted.
  const canAsk = hasOthers && isOffered(props.sessionId, ({ sessionMoves }) => sessionMoves.list)
  return canAsk ? <Mark {...props} /> : null
}

function Mark({ sessionId, title }: MoveMarkProps) {
  const t = useText()
  const { move } = useSessionMove(sessionId)
  // Covers a move not yet known, none at all, and a failed one without a reason to tell.
  if (!move || (move.stage === 'failed' && !move.failure)) return null
  const text = t(`devices.move.mark.${move.stage}`, { name: move.deviceName })
  return (
    <SessionMark
      icon={<MonitorUp size={14} />}
      text={text}
      onClick={() => moveQuestion.ask({ id: sessionId, title })}
    />
  )
}
