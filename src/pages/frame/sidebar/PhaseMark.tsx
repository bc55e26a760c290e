/*
 * Turns a session's phase into a small labelled mark: a spinner while it runs, otherwise an icon
 * or a bare dot.
 */
import { CircleAlert, CircleDashed, CircleHelp, Clock, type LucideIcon } from 'lucide-react'
import type { SessionPhase } from '../../stores/sessions/sessionActivity'
import { useText } from '../../texts'
import { Spinner } from '../../ui/Spinner'
import styles from './SessionList.module.css'

/** Null: the mark itself is a dot. */
const SIGNS: Readonly<Record<Exclude<SessionPhase, 'running'>, LucideIcon | null>> = {
  'needs-interaction': CircleHelp,
  background: CircleDashed,
  waiting: Clock,
  error: CircleAlert,
  completed: null,
}

export function PhaseMark({ phase }: { readonly phase: SessionPhase }) {
  const t = useText()
  const label = t(`sessionList.phases.${phase}`)
  // Returning here first is what lets SIGNS do without an entry for 'running'. For 'completed' the
  // span below stays empty, and data-phase is what tells the styles apart.
  if (phase === 'running') return <Spinner size={14} label={label} />
  const Sign = SIGNS[phase]
  return (
    <span role="img" aria-label={label} title={label} className={styles.mark} data-phase={phase}>
      {Sign && <Sign size={14} />}
    </span>
  )
}
