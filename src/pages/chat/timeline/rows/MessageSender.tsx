/*
 * Reads from a message's meta data who or what wrote it in the user's place and shows that as a
 * small chip. Both exported components pass the meta data through senderOf, which settles on one
 * Sender or on undefined, and undefined draws nothing. MessageSender puts a translated phrase
 * chosen by the sender's kind before the chip, while SenderChip draws the chip alone. Chip then
 * picks a link, a button or plain text by the same kind.
 */
import { readRewrite } from '@marnu/maker-shared/ghosts/rewrites'
import { HOOK_PROVIDERS, type HookProvider } from '@marnu/maker-shared/hookControl'
import { messageSourceSenderFromMeta, scheduleFromMeta } from '@marnu/maker-shared/references/messageSource'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { CalendarClock } from 'lucide-react'
import { useNavigate } from 'react-router'
import { SCREENS } from '../../../common/places'
import { visibleText } from '../../../common/visibleText'
import { useText } from '../../../texts'
import chips from '../../../ui/inlineChip.module.css'
import styles from './message.module.css'
import { ReferenceChip } from './ReferenceChip'

interface MessageSenderProps {
  /** What is known of the message, or of the input that becomes one. */
  readonly agentMeta: SessionMessage['agentMeta'] | undefined
}

type Sender =
  | { readonly kind: 'session'; readonly sessionId: string; readonly name: string | undefined }
  | { readonly kind: 'schedule'; readonly name: string | undefined }
  | { readonly kind: 'plugin' | 'guest'; readonly name: string }
  | { readonly kind: 'relay'; readonly name: string | undefined; readonly service: HookProvider }

/**
 * The checks run in order and the first that fits wins: a schedule in the meta data hides any
 * other sender. A plug-in that has left a rewrite falls through to the last check and yields
 * undefined.
 */
function senderOf(agentMeta: MessageSenderProps['agentMeta']): Sender | undefined {
  const schedule = scheduleFromMeta(agentMeta)
  if (schedule) return { kind: 'schedule', name: schedule.name }
  const sender = messageSourceSenderFromMeta(agentMeta)
  if (sender?.kind === 'relay') {
    // Looking the service up in the known list narrows it to HookProvider, which the text key in
    // Chip needs. A service that is not in the list gives undefined, so no sender is shown.
    const service = HOOK_PROVIDERS.find((known) => known === sender.service)
    return service && { kind: 'relay', name: sender.name, service }
  }
  // Where it has only changed what the user wrote, a note below the text says so.
  if (sender?.kind === 'plugin' && !readRewrite(agentMeta))
    return { kind: 'plugin', name: sender.name ?? sender.pluginId }
  // Without a name, the first eight characters of the member's id stand in for it.
  if (sender?.kind === 'shared-member') return { kind: 'guest', name: sender.name ?? sender.memberId.slice(0, 8) }
  if (sender?.kind !== 'session' || !sender.sessionId) return undefined
  return { kind: 'session', sessionId: sender.sessionId, name: sender.title }
}

/** Who wrote a message that stands in the user's place. */
export function MessageSender({ agentMeta }: MessageSenderProps) {
  const t = useText()
  const sender = senderOf(agentMeta)
  if (!sender) return null
  return (
    <div className={styles.sender}>
      {t(`chat.speaker.${sender.kind}`)} <Chip sender={sender} />
    </div>
  )
}

/** The same where there is room for a name alone. */
export function SenderChip({ agentMeta }: MessageSenderProps) {
  const sender = senderOf(agentMeta)
  return sender ? <Chip sender={sender} /> : null
}

function Chip({ sender }: { readonly sender: Sender }) {
  const t = useText()
  const navigate = useNavigate()
  if (sender.kind === 'session') {
    const { sessionId, name: title = t('sessionList.untitled') } = sender
    return <ReferenceChip reference={{ kind: 'session', start: 0, end: 0, sessionId, title }} />
  }
  if (sender.kind === 'relay') {
    // filter(Boolean) drops a missing name, so the separator appears only when there is something
    // on both sides of it.
    return <span>{[sender.name, t(`im.relay.names.${sender.service}`)].filter(Boolean).join(' · ')}</span>
  }
  if (sender.kind === 'plugin' || sender.kind === 'guest') return <span>{visibleText(sender.name)}</span>
  // The kinds handled above have all returned, so what is left is a schedule.
  const { name = t('schedules.title') } = sender
  return (
    <button type="button" className={chips.mention} title={name} onClick={() => void navigate(SCREENS.schedules.path)}>
      <CalendarClock size={12} />
      <span>{name}</span>
    </button>
  )
}
