/*
 * Draws the heading line of a group of sessions and works out which phase stands for the group as
 * a whole. The heading doesn't compute the phase: it draws the one it is handed, and phaseOfGroup
 * is there to derive it from the sessions' phases.
 */
import { ChevronRight, Folder, MessagesSquare, Monitor, Pin } from 'lucide-react'
import type { SessionPhase, SessionPhases } from '../../stores/sessions/sessionActivity'
import { useText } from '../../texts'
import type { SessionGroup } from './groupSessions'
import { PhaseMark } from './PhaseMark'
import styles from './SessionList.module.css'
import { mostUrgent } from './sortSessions'

/**
 * Holds the kinds that have a fixed text. 'project' is left out, so the lookup has to rule it out
 * first.
 */
const HEADINGS = {
  pinned: 'sessionList.pinned',
  dialogues: 'sessionList.dialogues',
  all: 'arrangement.allSessions',
  computer: 'devices.thisComputer',
} as const

interface GroupHeadingProps {
  readonly group: SessionGroup
  readonly phase: SessionPhase | false | undefined
}

export function GroupHeading({ group, phase }: GroupHeadingProps) {
  const t = useText()
  const { kind, directory, name, isPinned, computer } = group
  // The group's own name wins over the fixed text, and an empty name counts as none.
  const words = name || (kind !== 'project' && t(HEADINGS[kind]))
  return (
    <>
      <span className={styles.group} title={directory || undefined}>
        {kind === 'project' ? (
          <Folder size={13} />
        ) : kind === 'pinned' ? (
          <Pin size={13} />
        ) : kind === 'computer' ? (
          <Monitor size={13} />
        ) : (
          <MessagesSquare size={13} />
        )}
        <span>
          {computer && kind !== 'computer' ? `${words} · ${computer.name}` : words}
          {computer && !computer.isOnline && !computer.isUnsure && ` (${t('devices.away')})`}
        </span>
        {isPinned && <Pin size={11} role="img" aria-label={t('sessionList.pinned')} />}
        <ChevronRight size={12} className={styles.chevron} />
      </span>
      {phase && <PhaseMark phase={phase} />}
    </>
  )
}

/** What most wants to be seen in a folded group. */
export function phaseOfGroup({ sessions }: SessionGroup, phases: SessionPhases): SessionPhase | undefined {
  // A session without a phase contributes an empty array, which flatMap drops, so mostUrgent gets
  // only phases that exist.
  return mostUrgent(sessions.flatMap(({ id }) => phases[id] ?? []))
}
