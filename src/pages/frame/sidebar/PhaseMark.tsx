import { CircleAlert, CircleDashed, CircleHelp } from 'lucide-react'
import type { SessionPhase } from '../../stores/sessions/sessionActivity'
import { useText } from '../../texts'
import { Spinner } from '../../ui/Spinner'
import styles from './SessionList.module.css'

export function PhaseMark({ phase }: { readonly phase: SessionPhase }) {
  const t = useText()
  const label = t(`sessionList.phases.${phase}`)
  if (phase === 'running') return <Spinner size={14} label={label} />
  return (
    <span role="img" aria-label={label} title={label} className={styles.mark} data-phase={phase}>
      {phase === 'needs-interaction' && <CircleHelp size={14} />}
      {phase === 'background' && <CircleDashed size={14} />}
      {phase === 'error' && <CircleAlert size={14} />}
    </span>
  )
}
