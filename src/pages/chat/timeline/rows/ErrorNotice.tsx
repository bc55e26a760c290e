/*
 * Shows why a session stopped, either as a live notice with actions or as a quiet record of an
 * earlier failure. Both turn the failure into advice with adviceFor and draw it through
 * FailureText, which adds the time of a reset and the raw message where the advice asks for them.
 * Only the live notice goes on to remedyFor, which may yield a page to go to. Failures of its
 * actions are told through showFailure.
 */
import { type Advice, adviceFor, type Failure } from '@marnu/maker-shared/turnFailures'
import { CircleAlert, FoldVertical, RotateCw } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { showFailure } from '../../../common/tellFailure'
import { useNow } from '../../../common/useNow'
import { useMarkdownPlace } from '../../../markdown'
import { account } from '../../../stores/account'
import { isPersonal } from '../../../stores/accountCredit'
import { currentLocale, useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { useStore } from '../../../ui/useStore'
import { formatElapsed } from '../model/durations'
import styles from './message.module.css'
import { remedyFor } from './remedyFor'

interface ErrorNoticeProps {
  readonly failure: Failure
  /** The model provider that the session uses. */
  readonly providerId: string | null
  /**
   * Without it there is no retry button. The same callback serves for making room, where only the
   * icon and the label differ.
   */
  readonly onRetry?: (() => Promise<void>) | undefined
  readonly onDismiss: () => Promise<void>
}

/** Why the session does not go on, and what the user can do about it. */
export function ErrorNotice({ failure, providerId, onRetry, onDismiss }: ErrorNoticeProps) {
  const t = useText()
  const navigate = useNavigate()
  const [isBusy, setBusy] = useState(false)
  // False as long as the account's state is unknown, so remedyFor then gets the answer for someone
  // who can't buy.
  const canBuy = useStore(account, ({ state }) => state !== undefined && isPersonal(state))
  const advice = adviceFor(failure)
  const remedy = remedyFor(advice, providerId, canBuy)
  const run = async (action: () => Promise<void>) => {
    setBusy(true)
    // The rejection is caught here, so the line below runs after a failure too and the button
    // doesn't stay busy.
    await action().catch(showFailure)
    setBusy(false)
  }
  return (
    <div className={styles.error} role="alert">
      <CircleAlert size={15} />
      <div>
        <FailureText failure={failure} advice={advice} />
        <div className={styles.errorActions}>
          {onRetry && (
            <Button
              size="small"
              icon={advice.needsRoom ? <FoldVertical size={13} /> : <RotateCw size={13} />}
              busy={isBusy}
              onClick={() => void run(onRetry)}
            >
              {t(advice.needsRoom ? 'chat.error.makeRoom' : 'chat.error.retry')}
            </Button>
          )}
          {remedy && (
            <Button size="small" onClick={() => void navigate(remedy.path)}>
              {t(remedy.textKey)}
            </Button>
          )}
          <Button size="small" variant="quiet" onClick={() => void onDismiss().catch(showFailure)}>
            {t('chat.error.dismiss')}
          </Button>
        </div>
      </div>
    </div>
  )
}

/** A failure that the conversation has left behind. */
export function PastFailure({ failure }: { readonly failure: Failure }) {
  // The advice is worked out anew from the stored failure. Only the text for a closed session is
  // swapped for one in the past tense, on a copy of the advice.
  const advice = adviceFor(failure)
  // What to do about it was for then.
  const isClosed = advice.textKey === 'chat.error.closed'
  return (
    <div className={styles.pastError}>
      <CircleAlert size={14} />
      <div>
        <FailureText failure={failure} advice={isClosed ? { ...advice, textKey: 'chat.error.wasClosed' } : advice} />
      </div>
    </div>
  )
}

function FailureText({ failure, advice }: { readonly failure: Failure; readonly advice: Advice }) {
  const t = useText()
  // The folder is passed to whatever text the advice names, and is empty where the place has no
  // working directory.
  const folder = useMarkdownPlace().workingDir ?? ''
  return (
    <>
      <p data-selectable>
        {t(advice.textKey, { folder })} {failure.resetAtMs && <ResetTime time={failure.resetAtMs} />}
      </p>
      {advice.hasDetails && (
        <details className={styles.errorDetails}>
          <summary>{t('chat.error.details')}</summary>
          <p data-selectable>{failure.message}</p>
        </details>
      )}
    </>
  )
}

/**
 * Tells when a limit resets, or that it has, going by the clock value from useNow.
 */
function ResetTime({ time }: { readonly time: number }) {
  const t = useText()
  const now = useNow(30_000)
  if (time <= now) return t('chat.error.hasReset')
  // Compares calendar days in local time, not a span of 24 hours: at 23:50 a reset at 00:10 is
  // shown with its date.
  const isToday = new Date(time).toDateString() === new Date(now).toDateString()
  const format = new Intl.DateTimeFormat(currentLocale(), {
    timeStyle: 'short',
    ...(!isToday && { dateStyle: 'medium' }),
  })
  // Rounds up to whole minutes: 61 seconds left count as 2 minutes, and 5 seconds as 1. As past
  // times have returned above, the span is at least one minute.
  const minutes = Math.ceil((time - now) / 60_000)
  return t('chat.error.resetsAt', { time: format.format(time), span: formatElapsed(minutes * 60_000, t) })
}
