import type { SubagentRunDetail } from '@marnu/maker-shared/channels'
import { PastFailure } from '../timeline/rows/ErrorNotice'
import styles from './taskFocus.module.css'

/** Why a subagent has failed. Its own words often end before. */
export function RunFailure({ run }: { readonly run: SubagentRunDetail }) {
  const { kind, summary } = run.activity.at(-1) ?? {}
  if (kind !== 'failed' || !summary) return null
  return (
    <div className={styles.failure}>
      <PastFailure failure={{ message: summary, codes: [] }} />
    </div>
  )
}
