import { messageSourceSenderFromMeta } from '@marnu/maker-shared/references/messageSource'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { useText } from '../../../texts'
import styles from './message.module.css'
import { ReferenceChip } from './ReferenceChip'

/** Who wrote a message that stands in the user's place. */
export function MessageSender({ message }: { readonly message: SessionMessage }) {
  const t = useText()
  const sender = messageSourceSenderFromMeta(message.agentMeta)
  if (sender?.kind !== 'session' || !sender.sessionId) return null
  const { sessionId, title } = sender
  return (
    <div className={styles.sender}>
      {t('chat.speaker.session')}{' '}
      <ReferenceChip reference={{ kind: 'session', start: 0, end: 0, sessionId, ...(title && { title }) }} />
    </div>
  )
}
