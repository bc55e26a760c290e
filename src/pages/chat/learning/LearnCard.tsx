import {
  isLearning,
  type LearnFailure,
  type LearnRun,
  type LearnStatus,
  readLearnRun,
} from '@marnu/maker-shared/channels'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import type { TextKey } from '@marnu/maker-shared/texts'
import { CircleAlert, GraduationCap } from 'lucide-react'
import { useContext, useId, useRef, useState } from 'react'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { describeFailure, type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import { Spinner } from '../../ui/Spinner'
import unseen from '../../ui/unseen.module.css'
import cards from '../reviewRuns/reviewRuns.module.css'
import { RecordContext } from '../taskFocus/recordContext'
import styles from './learning.module.css'
import { SkillPanel } from './SkillPanel'

const TITLES = {
  collecting: 'learn.card.collecting',
  distilling: 'learn.card.distilling',
  'awaiting-review': 'learn.card.awaitingReview',
  applied: 'learn.card.applied',
  discarded: 'learn.card.discarded',
  cancelled: 'learn.card.cancelled',
  expired: 'learn.card.expired',
  failed: 'learn.card.failed',
} as const satisfies Readonly<Record<LearnStatus, TextKey>>

/** A skill that the app learns: how far it is, and what waits for the user. */
export function LearnCard({ message }: { readonly message: SessionMessage }) {
  const t = useText()
  const titleId = useId()
  const title = useRef<HTMLHeadingElement>(null)
  const shownIn = useContext(RecordContext)
  const [isPanelOpen, setPanelOpen] = useState(false)
  const run = readLearnRun(message.agentMeta?.learnRun)
  // A session that goes on from here has a copy of the card, which stays as it is.
  if (!run || (run.originSessionId !== shownIn && !hasEnded(run))) return null
  const { status, skillName, failure, detail } = run
  const isWorking = isLearning(run)
  // An agent that saw nothing to learn has done its work.
  const isFault = status === 'failed' && failure !== 'nothing-found'
  const name = visibleText(skillName ?? '')
  return (
    <section className={cards.card} aria-labelledby={titleId} data-fault={isFault || undefined}>
      <header className={cards.header}>
        {isWorking ? <Spinner size={14} /> : isFault ? <CircleAlert size={14} /> : <GraduationCap size={14} />}
        <h2 id={titleId} ref={title} tabIndex={-1}>
          {t(run.isRevising ? 'learn.card.revising' : TITLES[status], { name })}
        </h2>
        {isWorking && <StopButton run={run} />}
      </header>
      {status === 'awaiting-review' && <p className={cards.note}>{visibleText(run.description ?? '')}</p>}
      {status === 'applied' && <p className={cards.note}>{t('learn.appliedNote', { name })}</p>}
      {failure && !isWorking && (
        <>
          <p className={cards.note}>{describeEnd(t, status, failure)}</p>
          {detail && (
            <details className={cards.details} open={!isFault}>
              <summary>{t('chat.error.details')}</summary>
              <p data-selectable>{visibleText(detail)}</p>
            </details>
          )}
        </>
      )}
      {status === 'awaiting-review' && !isWorking && (
        <Button size="small" className={styles.look} onClick={() => setPanelOpen(true)}>
          {t('learn.look')}
        </Button>
      )}
      <End run={run} />
      {isPanelOpen && <SkillPanel run={run} focusAfter={title} onClosed={() => setPanelOpen(false)} />}
    </section>
  )
}

const hasEnded = (run: LearnRun) => !isLearning(run) && run.status !== 'awaiting-review'

const FAILURES = {
  interrupted: 'learn.failure.interrupted',
  'agent-failed': 'learn.failure.agentFailed',
  'timed-out': 'learn.failure.timedOut',
  'nothing-found': 'learn.failure.nothingFound',
  'no-skill': 'learn.failure.noSkill',
  failed: 'learn.failure.failed',
} as const satisfies Readonly<Record<LearnFailure, TextKey>>

function describeEnd(t: Translate, status: LearnStatus, failure: LearnFailure): string {
  const reason = t(FAILURES[failure])
  return status === 'awaiting-review' ? t('learn.unchanged', { reason }) : reason
}

function StopButton({ run: { originSessionId: sessionId, runId } }: { readonly run: LearnRun }) {
  const t = useText()
  const [isBusy, setBusy] = useState(false)
  const stop = async () => {
    setBusy(true)
    await hostBridge.learn
      .cancel({ sessionId, runId })
      .catch((failure: unknown) => notices.error(describeFailure(failure)))
    setBusy(false)
  }
  return (
    <Button size="small" variant="quiet" className={cards.stop} busy={isBusy} onClick={() => void stop()}>
      {t('learn.stop')}
    </Button>
  )
}

/** Says once what came of the work, to who waits for it without looking. */
function End({ run }: { readonly run: LearnRun }) {
  const t = useText()
  const wasWorking = useRef(false)
  const isWorking = isLearning(run)
  if (isWorking) wasWorking.current = true
  const { status, failure, skillName } = run
  return (
    <span role="status" className={unseen.unseen}>
      {wasWorking.current &&
        !isWorking &&
        (failure ? describeEnd(t, status, failure) : t(TITLES[status], { name: skillName ?? '' }))}
    </span>
  )
}
