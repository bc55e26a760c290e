/*
 * Renders a status line and two buttons for as long as the session store holds a continuation, and
 * nothing otherwise. The reason text comes from the kind of the continuation or from the advice
 * for its error, and the time beside it is worked out from its resume time. Both buttons only ask
 * the store to act. What is shown changes when the store's state does, not when a button's promise
 * resolves.
 */
import type { TextKey } from '@marnu/maker-shared/texts'
import { adviceFor } from '@marnu/maker-shared/turnFailures'
import { showFailure } from '../../common/tellFailure'
import { useNow } from '../../common/useNow'
import { sessionStore, useSession } from '../../stores/sessions'
import type { Continuation } from '../../stores/sessions/types'
import { currentLocale, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { formatElapsed } from '../timeline/model/durations'
import styles from './WaitingInputs.module.css'

interface ContinuationNoticeProps {
  readonly sessionId: string
  /** The pressed buttons vanish: who has used one writes on. */
  readonly focusText: () => void
}

/** Why the agent does not work just now, and when it goes on by itself. */
export function ContinuationNotice({ sessionId, focusText }: ContinuationNoticeProps) {
  const t = useText()
  const continuation = useSession(sessionId, (state) => state.continuation)
  // Pausing hides the waiting time and relabels the first button, but that button calls
  // resumeQueue either way.
  const isPaused = useSession(sessionId, ({ queuePaused }) => queuePaused)
  if (!continuation) return null
  // The decision is already under way when it is passed in, so focusing the text first delays
  // nothing, and a rejection is still shown.
  const decide = (decision: Promise<unknown>) => {
    focusText()
    decision.catch(showFailure)
  }
  return (
    <section aria-label={t('composer.continuation.label')} className={styles.continuation}>
      <p>
        <span role="status">{t(reasonOf(continuation))}</span>{' '}
        {!isPaused && <WaitingTime key={continuation.resumeAtMs} {...continuation} />}
      </p>
      <Button size="small" variant="quiet" onClick={() => decide(sessionStore.resumeQueue(sessionId))}>
        {t(isPaused ? 'composer.waiting.resume' : 'composer.continuation.now')}
      </Button>
      <Button
        size="small"
        variant="quiet"
        onClick={() => decide(sessionStore.dropQueued(sessionId, continuation.clientId))}
      >
        {t('composer.continuation.callOff')}
      </Button>
    </section>
  )
}

/**
 * Keyed by resumeAtMs where it is used, so a new resume time mounts it afresh.
 */
function WaitingTime({ kind, resumeAtMs, attempt, maxAttempts }: Continuation) {
  const t = useText()
  const now = useNow(1000)
  // A resume time that has just passed counts as 0: 2000 ms too late gives 0, not -2000.
  const span = formatElapsed(Math.max(resumeAtMs - now, 0), t)
  if (kind === 'interrupted') return t('composer.continuation.retry', { span, attempt, count: maxAttempts })
  // Compares calendar days in local time, not hours: at 23:50 a resume at 00:20 already gets its
  // date.
  const isToday = new Date(resumeAtMs).toDateString() === new Date(now).toDateString()
  const format = new Intl.DateTimeFormat(currentLocale(), {
    timeStyle: 'short',
    ...(!isToday && { dateStyle: 'medium' }),
  })
  return t('composer.continuation.at', { time: format.format(resumeAtMs), span })
}

/**
 * Keyed by the text key of the advice. A key that is missing here makes reasonOf fall back to the
 * general "interrupted" text.
 */
const REASONS: Partial<Record<TextKey, TextKey>> = {
  'chat.error.overloaded': 'composer.continuation.overloaded',
  'chat.error.providerFault': 'composer.continuation.overloaded',
  'chat.error.network': 'composer.continuation.network',
  'chat.error.agentEnded': 'composer.continuation.agentEnded',
}

function reasonOf({ kind, error: { message, reason, sdkError, errorStatus } }: Continuation): TextKey {
  if (kind === 'usage-limit') return 'composer.continuation.usageLimit'
  // Keeps the order and drops what is undefined, empty or 0. With no reason, an sdkError of 'x'
  // and a status of 503, the codes are ['x', '503'].
  const codes = [reason, sdkError, errorStatus && String(errorStatus)].flatMap((code) => code || [])
  return REASONS[adviceFor({ message, codes }).textKey] ?? 'composer.continuation.interrupted'
}
