import { useState } from 'react'
import { useNow } from '../../../common/useNow'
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
  const told = localizeAgentStatusText(status.label, t)
  const isToldAbove = isSpeaking && told !== t('ccAgent.agentStatus.retrying')
  const text = isWaitingForUser
    ? t('ccAgent.agentStatus.waiting')
    : activity
      ? describeActivity(activity, t).text
      : !isToldAbove && told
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

/** What an agent says about itself, in the user's language where it is known. */
function localizeAgentStatusText(status: string, t: Translate): string {
  const text = status.trim()
  const normalized = text.toLowerCase().replace(/(?<![.…])[.…]+$/, '')
  if (!normalized || /^(processing|working|running|running turn|generating|done)$/.test(normalized)) {
    return t('ccAgent.agentStatus.processing')
  }
  if (/^thinking/.test(normalized)) return t('ccAgent.agentStatus.thinking')
  if (normalized === 'retrying') return t('ccAgent.agentStatus.retrying')
  if (/^(starting|connecting|initializing|loading)/.test(normalized)) return t('ccAgent.agentStatus.starting')
  if (/^compacting/.test(normalized)) return t('ccAgent.agentStatus.compacting')
  if (/^waiting on (approval|input)$/.test(normalized)) return t('ccAgent.agentStatus.waiting')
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
