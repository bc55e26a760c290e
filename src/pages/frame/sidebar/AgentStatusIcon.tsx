import type { StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { Asterisk, Hexagon } from 'lucide-react'
import { useText } from '../../texts'
import styles from './AgentStatusIcon.module.css'

interface AgentStatusIconProps {
  readonly vendor: StoredAgentKind
  readonly size?: number
  /** Breathes while the agent works. */
  readonly running?: boolean
}

/** Which agent a session has, and whether it is at work. */
export function AgentStatusIcon({ vendor, size = 14, running = false }: AgentStatusIconProps) {
  const t = useText()
  const label = running ? t('sessionList.phases.running') : undefined
  return (
    <span
      {...(label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true })}
      data-running={running || undefined}
      className={styles.icon}
      style={{ width: size, height: size, fontSize: size, lineHeight: `${size}px` }}
    >
      {vendor === 'pi' ? 'π' : vendor === 'codex' ? <Hexagon size={size - 1} /> : <Asterisk size={size} />}
    </span>
  )
}
