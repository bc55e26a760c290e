/*
 * Draws the card of a learning run from the record that a session message carries in its metadata.
 * The status picks the title, the look of the card and the parts below it, and the same record
 * goes on to the panel where the user decides about the proposal. The card itself remembers only
 * whether that panel is open. Stopping a run just sends a request to the host; what the card says
 * changes when the message brings another record.
 */
import {
  isLearning,
  type LearnFailure,
  type LearnRun,
  type LearnStatus,
  readLearnRun,
} from '@marnu/maker-shared/channels'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import type { TextKey } from '@marnu/maker-shared/texts'
import { GraduationCap } from 'lucide-react'
import { useContext, useRef, useState } from 'react'
import { visibleText } from '../../common/visibleText'
import { bridgeOf } from '../../host'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { RunCard, RunDetails } from '../runCard/RunCard'
import { RecordContext } from '../taskFocus/recordContext'
import styles from './learning.module.css'
import { SkillPanel } from './SkillPanel'

/**
 * A status that is added to LearnStatus without a title here fails to compile.
 */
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
  const title = useRef<HTMLHeadingElement>(null)
  const shownIn = useContext(RecordContext)
  const [isPanelOpen, setPanelOpen] = useState(false)
  // The hooks stand above the early return because React needs them in the same order at each
  // render, also when the metadata holds no run.
  const run = readLearnRun(message.agentMeta?.learnRun)
  // A session that goes on from here has a copy of the card, which stays as it is.
  if (!run || (run.originSessionId !== shownIn && !hasEnded(run))) return null
  const { originSessionId: sessionId, runId, status, skillName, failure, detail } = run
  // This is asked of the whole run and not of its status, so the parts below that need a finished
  // step check both.
  const isWorking = isLearning(run)
  // An agent that saw nothing to learn has done its work.
  const isFault = status === 'failed' && failure !== 'nothing-found'
  const name = visibleText(skillName ?? '')
  return (
    <RunCard
      state={isWorking ? 'working' : isFault ? 'fault' : 'settled'}
      title={t(run.isRevising ? 'learn.card.revising' : TITLES[status], { name })}
      titleRef={title}
      icon={GraduationCap}
      stopLabel={t('learn.stop')}
      onStop={() => bridgeOf(sessionId).learn.cancel({ sessionId, runId })}
      outcome={failure ? describeEnd(t, status, failure) : t(TITLES[status], { name })}
    >
      {status === 'awaiting-review' && <p>{visibleText(run.description ?? '')}</p>}
      {status === 'applied' && <p>{t('learn.appliedNote', { name })}</p>}
      {failure && !isWorking && (
        <>
          <p>{describeEnd(t, status, failure)}</p>
          {detail && <RunDetails text={visibleText(detail)} open={!isFault} />}
        </>
      )}
      {status === 'awaiting-review' && !isWorking && (
        <Button size="small" className={styles.look} onClick={() => setPanelOpen(true)}>
          {t('learn.look')}
        </Button>
      )}
      {isPanelOpen && <SkillPanel run={run} focusAfter={title} onClosed={() => setPanelOpen(false)} />}
    </RunCard>
  )
}

/**
 * A run that awaits review still needs the user, so it hasn't ended. In a session other than its
 * origin, a copy with 'awaiting-review' is therefore hidden, while one with 'applied' is drawn.
 */
const hasEnded = (run: LearnRun) => !isLearning(run) && run.status !== 'awaiting-review'

const FAILURES = {
  interrupted: 'learn.failure.interrupted',
  'agent-failed': 'learn.failure.agentFailed',
  'timed-out': 'learn.failure.timedOut',
  'nothing-found': 'learn.failure.nothingFound',
  'no-hub-skill': 'learn.failure.noHubSkill',
  'no-skill': 'learn.failure.noSkill',
  failed: 'learn.failure.failed',
} as const satisfies Readonly<Record<LearnFailure, TextKey>>

/**
 * A failure beside 'awaiting-review' leaves a proposal to look at, so the reason is wrapped in a
 * text of its own: 'timed-out' gives 'learn.unchanged' around the timeout text. With 'failed', the
 * reason stands alone.
 */
function describeEnd(t: Translate, status: LearnStatus, failure: LearnFailure): string {
  const reason = t(FAILURES[failure])
  return status === 'awaiting-review' ? t('learn.unchanged', { reason }) : reason
}
