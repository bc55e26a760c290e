import { CircleAlert, RotateCw } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { settingsPath } from '../../../settings/path'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { useMarkdownPlace } from '../../markdown'
import { type Advice, adviceFor, type Failure } from '../model/failures'
import styles from './message.module.css'

interface ErrorNoticeProps {
  readonly failure: Failure
  /** The model provider that the session uses. */
  readonly providerId: string | null
  readonly onRetry?: (() => Promise<void>) | undefined
  readonly onDismiss: () => Promise<void>
}

/** Why the session does not go on, and what the user can do about it. */
export function ErrorNotice({ failure, providerId, onRetry, onDismiss }: ErrorNoticeProps) {
  const t = useText()
  const navigate = useNavigate()
  const [isBusy, setBusy] = useState(false)
  const advice = adviceFor(failure)
  const retry = async () => {
    setBusy(true)
    await onRetry?.().finally(() => setBusy(false))
  }
  return (
    <div className={styles.error} role="alert">
      <CircleAlert size={15} />
      <div>
        <FailureText failure={failure} advice={advice} />
        <div className={styles.errorActions}>
          {onRetry && (
            <Button size="small" icon={<RotateCw size={13} />} busy={isBusy} onClick={() => void retry()}>
              {t('chat.error.retry')}
            </Button>
          )}
          {advice.place && (
            <Button size="small" onClick={() => void navigate(pathTo(advice.place, providerId))}>
              {t(PLACES[advice.place])}
            </Button>
          )}
          <Button size="small" variant="quiet" onClick={() => void onDismiss()}>
            {t('chat.error.dismiss')}
          </Button>
        </div>
      </div>
    </div>
  )
}

/** A failure that the conversation has left behind. */
export function PastFailure({ failure }: { readonly failure: Failure }) {
  return (
    <div className={styles.pastError}>
      <CircleAlert size={14} />
      <div>
        <FailureText failure={failure} advice={adviceFor(failure)} />
      </div>
    </div>
  )
}

function FailureText({ failure, advice }: { readonly failure: Failure; readonly advice: Advice }) {
  const t = useText()
  const folder = useMarkdownPlace().workingDir ?? ''
  return (
    <>
      <p data-selectable>{t(advice.textKey, { folder })}</p>
      {advice.hasDetails && (
        <details className={styles.errorDetails}>
          <summary>{t('chat.error.details')}</summary>
          <p data-selectable>{failure.message}</p>
        </details>
      )}
    </>
  )
}

const PLACES = {
  provider: 'chat.error.openProvider',
  agents: 'chat.error.openAgents',
  newSession: 'sidebar.newSession',
} as const

function pathTo(place: Advice['place'], providerId: string | null): string {
  if (place === 'newSession') return '/cc-agent/new'
  if (place === 'agents') return settingsPath('agents')
  return settingsPath('providers') + (providerId ? `&provider=${encodeURIComponent(providerId)}` : '')
}
