import type { TextKey } from '@marnu/maker-shared/texts'
import { CircleAlert, RotateCw } from 'lucide-react'
import { useState } from 'react'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import styles from './message.module.css'

/** What the user can do about a failure, by what the host or the agent calls it. */
const ADVICE: readonly (readonly [RegExp, TextKey])[] = [
  [/not_?authenticated|auth|unauthori[sz]ed|invalid.api.key|401|login/i, 'chat.error.signIn'],
  [/rate.?limit|usage.?limit|quota|too many requests|429/i, 'chat.error.usageLimit'],
  [/context.?(window|length)|prompt is too long|too many tokens/i, 'chat.error.contextFull'],
  [/overloaded|at capacity|529/i, 'chat.error.overloaded'],
  [
    /ECONN|ETIMEDOUT|ENOTFOUND|EAI_AGAIN|network|fetch failed|socket hang up|\b50[234]\b|timed out/i,
    'chat.error.network',
  ],
  [/WORKDIR_MISSING/i, 'chat.error.folderMissing'],
  [/tool_use_loop/i, 'chat.error.loop'],
  [/turn_stalled/i, 'chat.error.stalled'],
  [/process_ended|interrupted|app.?exit/i, 'chat.error.interrupted'],
]

interface ErrorNoticeProps {
  readonly message: string
  readonly reason: string | null
  readonly onRetry?: (() => Promise<void>) | undefined
  readonly onDismiss?: (() => Promise<void>) | undefined
}

/** A failure in the conversation: what to do next first, what the agent said below. */
export function ErrorNotice({ message, reason, onRetry, onDismiss }: ErrorNoticeProps) {
  const t = useText()
  const [isBusy, setBusy] = useState(false)
  const known =
    ADVICE.find(([pattern]) => pattern.test(reason ?? '')) ?? ADVICE.find(([pattern]) => pattern.test(message))
  const run = async (action: () => Promise<void>) => {
    setBusy(true)
    try {
      await action()
    } finally {
      setBusy(false)
    }
  }
  return (
    <div className={styles.error} role="alert">
      <CircleAlert size={15} />
      <div>
        <p className={styles.advice}>{t(known?.[1] ?? 'chat.error.general')}</p>
        {message && (
          <p className={styles.errorText} data-selectable>
            {message}
          </p>
        )}
        {(onRetry || onDismiss) && (
          <div className={styles.errorActions}>
            {onRetry && (
              <Button size="small" icon={<RotateCw size={13} />} busy={isBusy} onClick={() => void run(onRetry)}>
                {t('chat.error.retry')}
              </Button>
            )}
            {onDismiss && (
              <Button size="small" variant="quiet" onClick={() => void run(onDismiss)}>
                {t('chat.error.dismiss')}
              </Button>
            )}
          </div>
        )}
      </div>
    </div>
  )
}
