import { MonitorUp } from 'lucide-react'
import { isOffered, linkedDevices } from '../../host'
import { useText } from '../../texts'
import { Tooltip } from '../../ui/Tooltip'
import { useStore } from '../../ui/useStore'
import { moveQuestion, useSessionMove } from './moves'

interface MoveMarkProps {
  readonly sessionId: string
  readonly title: string | null
  readonly className: string | undefined
}

/** Says that a session goes to another computer, or went there. Nobody is asked before there is one. */
export function MoveMark(props: MoveMarkProps) {
  const hasOthers = useStore(linkedDevices, ({ computers }) => computers.length > 0)
  const canAsk = hasOthers && isOffered(props.sessionId, ({ sessionMoves }) => sessionMoves.list)
  return canAsk ? <Mark {...props} /> : null
}

function Mark({ sessionId, title, className }: MoveMarkProps) {
  const t = useText()
  const { move } = useSessionMove(sessionId)
  if (!move || (move.stage === 'failed' && !move.failure)) return null
  const text = t(`devices.move.mark.${move.stage}`, { name: move.deviceName })
  return (
    <Tooltip text={text}>
      <button
        type="button"
        className={className}
        aria-label={text}
        onClick={() => moveQuestion.ask({ id: sessionId, title })}
      >
        <MonitorUp size={14} />
        <span>{text}</span>
      </button>
    </Tooltip>
  )
}
