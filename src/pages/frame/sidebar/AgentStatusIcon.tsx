/*
 * Draws the sign of a session's agent in a square box of the given size. It is hidden from
 * assistive technology, so it adds nothing to a row's accessible name.
 */
import type { StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { Asterisk, Hexagon } from 'lucide-react'
import type { ReactNode } from 'react'
import styles from './AgentStatusIcon.module.css'

/**
 * The Record type demands a sign for each kind. The text sign ignores the size and follows the
 * span's font size.
 */
const SIGNS: Readonly<Record<StoredAgentKind, (size: number) => ReactNode>> = {
  cc: (size) => <Asterisk size={size} />,
  codex: (size) => <Hexagon size={size - 1} />,
  pi: () => 'π',
}

interface AgentStatusIconProps {
  readonly agentKind: StoredAgentKind
  readonly size?: number
}

/** Which agent a session has. */
export function AgentStatusIcon({ agentKind, size = 14 }: AgentStatusIconProps) {
  return (
    <span
      aria-hidden
      className={styles.icon}
      style={{ width: size, height: size, fontSize: size, lineHeight: `${size}px` }}
    >
      {SIGNS[agentKind](size)}
    </span>
  )
}
