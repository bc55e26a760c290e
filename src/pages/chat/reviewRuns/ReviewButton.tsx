import { REVIEW_RUN_ROLE, readReviewRunMeta } from '@marnu/maker-shared/channels'
import { ScanSearch } from 'lucide-react'
import { useState } from 'react'
import { showFailure } from '../../common/tellFailure'
import { bridgeOf, isOffered } from '../../host'
import { useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'

/** Has another agent look at what the session has done. The session's conversation shows how that goes. */
export function ReviewButton({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const [isStarting, setStarting] = useState(false)
  const isRunning = useSession(sessionId, ({ messages }) =>
    messages.some(
      ({ role, agentMeta }) =>
        role === REVIEW_RUN_ROLE && readReviewRunMeta(agentMeta?.reviewRun)?.status === 'running',
    ),
  )
  const start = async () => {
    setStarting(true)
    await bridgeOf(sessionId).reviewRuns.start({ sessionId }).catch(showFailure)
    setStarting(false)
  }
  if (!isOffered(sessionId, ({ reviewRuns }) => reviewRuns.start)) return null
  return (
    <Button
      size="small"
      variant="quiet"
      icon={<ScanSearch size={13} />}
      busy={isStarting || isRunning}
      onClick={() => void start()}
    >
      {t('chat.reviewRun.start')}
    </Button>
  )
}
