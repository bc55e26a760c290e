import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { type ReactNode, useEffect, useState } from 'react'
import { bridgeOf } from '../../host'
import styles from './SessionList.module.css'

/** The line of a session, and two for where it stands. */
export const SUMMARY_CARD_HEIGHT = 66

interface SummaryCardProps {
  readonly row: SessionRow
  /** The line of the session. */
  readonly children: ReactNode
}

export function SummaryCard({ row: { id, turnEndedAt, preview }, children }: SummaryCardProps) {
  const [summary, setSummary] = useState<string | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the end of a turn may have changed it
  useEffect(() => {
    let isCurrent = true
    bridgeOf(id)
      .maker.summarizeSession(id)
      .then(
        (text) => isCurrent && setSummary(text),
        () => undefined, // the latest message says something, too
      )
    return () => {
      isCurrent = false
    }
  }, [id, turnEndedAt])
  return (
    <span role="presentation" className={styles.card}>
      {children}
      <span className={styles.summary}>{summary ?? preview}</span>
    </span>
  )
}
