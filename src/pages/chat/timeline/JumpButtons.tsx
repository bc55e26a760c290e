import { ArrowDown, ArrowUp } from 'lucide-react'
import { useRef } from 'react'
import { useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { Tooltip } from '../../ui/Tooltip'
import { countUnseenMessagesBelow, isLocalUserSend } from './model/unseen'
import styles from './timeline.module.css'

interface LatestJumpButtonProps {
  readonly sessionId: string
  readonly onClick: () => void
}

/** Leads back to the end, and says what has come in there since. Mounted when the reader leaves the end. */
export function LatestJumpButton({ sessionId, onClick }: LatestJumpButtonProps) {
  const t = useText()
  const messages = useSession(sessionId, (state) => state.messages)
  const seen = useRef<ReadonlySet<string>>(undefined)
  seen.current ??= new Set(messages.map(({ clientId }) => clientId))
  const count = countUnseenMessagesBelow({ prevIds: seen.current, messages, nearBottom: false, isLocalUserSend })
  return (
    <button type="button" className={styles.jump} onClick={onClick}>
      <ArrowDown size={14} />
      {count ? t('chat.newMessages', { count }) : t('chat.jumpToLatest')}
    </button>
  )
}

interface PrevMessageJumpButtonProps {
  readonly preview: string
  readonly onClick: () => void
}

/** Leads to the last message of the user above what is in sight. */
export function PrevMessageJumpButton({ preview, onClick }: PrevMessageJumpButtonProps) {
  const t = useText()
  return (
    <Tooltip text={preview}>
      <button
        type="button"
        className={styles.previous}
        aria-label={t('chat.prevMessageJump', { preview })}
        onClick={onClick}
      >
        <ArrowUp size={14} />
      </button>
    </Tooltip>
  )
}
