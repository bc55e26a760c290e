import { useState } from 'react'
import { useNow } from '../../../common/useNow'
import { visibleText } from '../../../common/visibleText'
import type { SessionTurnStatus } from '../../../stores/sessions'
import { type Translate, useText } from '../../../texts'
import { Spinner } from '../../../ui/Spinner'
import type { ToolActivity } from '../model/activities'
import { formatElapsed } from '../model/durations'
import { describeActivity } from '../model/phrases'
import styles from './working.module.css'

interface WorkingIndicatorProps {
  readonly status: SessionTurnStatus
  /** The tool that runs now. */
  readonly activity: ToolActivity | undefined
  readonly isWaitingForUser: boolean
  /** A thought or an answer streams right above, and says itself that the agent works. */
  readonly isSpeaking: boolean
}

/** One line on what the agent does now and since when. */
export function WorkingIndicator({ status, activity, isWaitingForUser, isSpeaking }: WorkingIndicatorProps) {
  const t = useText()
  const state = agentStateOf(status.label)
  const isToldAbove = isSpeaking && state !== 'retrying'
  const text = isWaitingForUser
    ? t('ccAgent.agentStatus.waiting')
    : status.heldUpBy !== undefined
      ? t('ccAgent.agentStatus.heldUp', { name: visibleText(status.heldUpBy) })
      : activity
        ? describeActivity(activity, t).text
        : !isToldAbove && (state ? t(`ccAgent.agentStatus.${state}`) : inUsersWords(status.label, t))
  return (
    <div className={styles.working}>
      <span className={styles.label}>
        {isWaitingForUser ? <span className={styles.pause} /> : <Spinner size={13} />}
        {text && <span>{text}</span>}
      </span>
      {status.startedAtMs !== null && <Elapsed key={status.startedAtMs} since={status.startedAtMs} />}
      {status.tokenSpeed > 0 && (
        <span className={styles.elapsed}>{t('chat.tokenSpeed', { speed: status.tokenSpeed })}</span>
      )}
    </div>
  )
}

/** What an agent says about itself, as far as it is a state that the app knows. */
function agentStateOf(status: string) {
  const said = status.trim().toLowerCase()
  if (/^(?:processing|working|running|running turn|generating|done)?[.…]*$/.test(said)) return 'processing'
  if (said.startsWith('thinking')) return 'thinking'
  if (/^retrying[.…]*$/.test(said)) return 'retrying'
  if (/^(?:starting|connecting|initializing|loading)/.test(said)) return 'starting'
  if (said.startsWith('compacting')) return 'compacting'
  return /^waiting on (?:approval|input)[.…]*$/.test(said) ? 'waiting' : undefined
}

function inUsersWords(status: string, t: Translate): string {
  const text = status.trim()
  const tool = /^(.+?) running(\.\.\.|…)$/i.exec(text)?.[1]
  return tool ? t('ccAgent.agentStatus.runningTool', { tool }) : text
}

function Elapsed({ since }: { readonly since: number }) {
  const t = useText()
  useNow(1000)
  // The computer's clock may be set while the agent works.
  const [before] = useState(() => Date.now() - since - performance.now())
  const elapsed = before + performance.now()
  return elapsed >= 1000 && <span className={styles.elapsed}>{formatElapsed(elapsed, t)}</span>
}
