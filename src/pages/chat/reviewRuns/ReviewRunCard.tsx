import { type ReviewFailure, type ReviewRunMeta, readReviewRunMeta } from '@marnu/maker-shared/channels'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import type { TextKey } from '@marnu/maker-shared/texts'
import { ScanSearch } from 'lucide-react'
import { useEffect } from 'react'
import { bridgeOf } from '../../host'
import { Markdown } from '../../markdown'
import { useText } from '../../texts'
import { useStore } from '../../ui/useStore'
import { RunCard, RunDetails } from '../runCard/RunCard'
import styles from './reviewRuns.module.css'
import { reviewSteps } from './steps'

/** A review by another agent: what it does, what it found, or why it found nothing. */
export function ReviewRunCard({ message }: { readonly message: SessionMessage }) {
  const t = useText()
  const run = readReviewRunMeta(message.agentMeta?.reviewRun)
  if (!run) return null
  const { status, failureCode = 'failed', sourceSessionId: sessionId } = run
  const isRunning = status === 'running'
  return (
    <RunCard
      state={isRunning ? 'working' : isFault(run) ? 'fault' : 'settled'}
      title={t(isRunning ? 'chat.reviewRun.running' : 'chat.reviewRun.title')}
      icon={ScanSearch}
      stopLabel={t('chat.reviewRun.stop')}
      onStop={() => bridgeOf(sessionId).reviewRuns.stop({ sessionId })}
      outcome={status === 'completed' ? t('chat.reviewRun.done') : t(FAILURES[failureCode])}
    >
      {isRunning && <CurrentStep runId={run.runId} />}
      {status === 'completed' && (
        <div>
          <Markdown text={message.content} />
        </div>
      )}
      {status === 'failed' && (
        <>
          <p>{t(FAILURES[failureCode])}</p>
          {message.content && <RunDetails text={message.content} />}
        </>
      )}
    </RunCard>
  )
}

const FAILURES = {
  interrupted: 'chat.reviewRun.failure.interrupted',
  stopped: 'chat.reviewRun.failure.stopped',
  'session-closed': 'chat.reviewRun.failure.sessionClosed',
  busy: 'chat.reviewRun.failure.busy',
  remote: 'chat.reviewRun.failure.remote',
  changing: 'chat.reviewRun.failure.changing',
  'agent-failed': 'chat.reviewRun.failure.agentFailed',
  'no-answer': 'chat.reviewRun.failure.noAnswer',
  'timed-out': 'chat.reviewRun.failure.timedOut',
  failed: 'chat.reviewRun.failure.failed',
} as const satisfies Readonly<Record<ReviewFailure, TextKey>>

/** What the user has ended is none. */
const isFault = ({ status, failureCode = 'failed' }: ReviewRunMeta) =>
  status === 'failed' && failureCode !== 'stopped' && failureCode !== 'session-closed'

function CurrentStep({ runId }: { readonly runId: string }) {
  const t = useText()
  const step = useStore(reviewSteps, (steps) => steps.get(runId))
  useEffect(() => () => reviewSteps.forget(runId), [runId])
  if (!step) return null
  const { kind, target } = step
  return <p className={styles.step}>{t(`chat.reviewRun.${kind === 'read' ? 'reading' : 'searching'}`, { target })}</p>
}
