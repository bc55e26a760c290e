import { type ReviewFailure, type ReviewRunMeta, readReviewRunMeta } from '@marnu/maker-shared/channels'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import type { TextKey } from '@marnu/maker-shared/texts'
import { CircleAlert, ScanSearch } from 'lucide-react'
import { useEffect, useId, useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import { Spinner } from '../../ui/Spinner'
import unseen from '../../ui/unseen.module.css'
import { useStore } from '../../ui/useStore'
import { Markdown } from '../markdown'
import styles from './reviewRuns.module.css'
import { reviewSteps } from './steps'

/** A review by another agent: what it does, what it found, or why it found nothing. */
export function ReviewRunCard({ message }: { readonly message: SessionMessage }) {
  const t = useText()
  const titleId = useId()
  const run = readReviewRunMeta(message.agentMeta?.reviewRun)
  if (!run) return null
  const { status, failureCode = 'failed' } = run
  return (
    <section className={styles.card} aria-labelledby={titleId} data-fault={isFault(run) || undefined}>
      <header className={styles.header}>
        {status === 'running' ? (
          <Spinner size={14} />
        ) : isFault(run) ? (
          <CircleAlert size={14} />
        ) : (
          <ScanSearch size={14} />
        )}
        <h2 id={titleId}>{t(status === 'running' ? 'chat.reviewRun.running' : 'chat.reviewRun.title')}</h2>
        {status === 'running' && <StopButton run={run} />}
      </header>
      {status === 'running' && <CurrentStep runId={run.runId} />}
      {status === 'completed' && (
        <div className={styles.result}>
          <Markdown text={message.content} />
        </div>
      )}
      {status === 'failed' && (
        <>
          <p className={styles.note}>{t(FAILURES[failureCode])}</p>
          {message.content && (
            <details className={styles.details}>
              <summary>{t('chat.error.details')}</summary>
              <p data-selectable>{message.content}</p>
            </details>
          )}
        </>
      )}
      <End run={run} />
    </section>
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

function StopButton({ run: { sourceSessionId: sessionId } }: { readonly run: ReviewRunMeta }) {
  const t = useText()
  const [isBusy, setBusy] = useState(false)
  const stop = async () => {
    setBusy(true)
    await hostBridge.reviewRuns.stop({ sessionId }).catch((failure: unknown) => notices.error(describeFailure(failure)))
    setBusy(false)
  }
  return (
    <Button size="small" variant="quiet" className={styles.stop} busy={isBusy} onClick={() => void stop()}>
      {t('chat.reviewRun.stop')}
    </Button>
  )
}

function CurrentStep({ runId }: { readonly runId: string }) {
  const t = useText()
  const step = useStore(reviewSteps, (steps) => steps.get(runId))
  useEffect(() => () => reviewSteps.forget(runId), [runId])
  if (!step) return null
  const { kind, target } = step
  return <p className={styles.step}>{t(`chat.reviewRun.${kind === 'read' ? 'reading' : 'searching'}`, { target })}</p>
}

/** Says once that the review is over, to who waits for it without looking. */
function End({ run: { status, failureCode = 'failed' } }: { readonly run: ReviewRunMeta }) {
  const t = useText()
  const wasRunning = useRef(false)
  if (status === 'running') wasRunning.current = true
  const said = status === 'completed' ? t('chat.reviewRun.done') : t(FAILURES[failureCode])
  return (
    <span role="status" className={unseen.unseen}>
      {wasRunning.current && status !== 'running' && said}
    </span>
  )
}
