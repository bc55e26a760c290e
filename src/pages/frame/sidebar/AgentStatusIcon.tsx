import type { StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { Asterisk, Hexagon } from 'lucide-react'
import styles from './AgentStatusIcon.module.css'

interface AgentStatusIconProps {
  readonly vendor: StoredAgentKind
  readonly size?: number
}

/** Which agent a session has. */
export function AgentStatusIcon({ vendor, size = 14 }: AgentStatusIconProps) {
  return (
    <span
      aria-hidden
      className={styles.icon}
      style={{ width: size, height: size, fontSize: size, lineHeight: `${size}px` }}
    >
      {vendor === 'pi' ? 'π' : vendor === 'codex' ? <Hexagon size={size - 1} /> : <Asterisk size={size} />}
    </span>
  )
}
