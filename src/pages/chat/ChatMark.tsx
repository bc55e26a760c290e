/*
 * Shows a mark in the session's header when a chat is bound to it, and unbinds that chat on a
 * click once the user has confirmed. The host answers which chat it is, and its change events for
 * this session cause the question to be asked again.
 */
import { MessageCircle } from 'lucide-react'
import { useCallback } from 'react'
import { SessionMark } from '../common/SessionMark'
import { tellFailure } from '../common/tellFailure'
import { useHostAnswer } from '../common/useHostAnswer'
import { visibleText } from '../common/visibleText'
import { hostBridge } from '../host'
import { inUse } from '../stores/inUse'
import { useText } from '../texts'
import { confirm } from '../ui/confirm'
import { useStore } from '../ui/useStore'

/** Says in which chat app the session is followed. Nobody is asked before the user has connected one. */
export function ChatMark({ sessionId }: { readonly sessionId: string }) {
  // A hook can't be called on a condition, so the one that asks the host sits in a component of
  // its own, mounted only when there are chats.
  const hasChats = useStore(inUse(), ({ chats }) => chats)
  return hasChats ? <FollowedInChat sessionId={sessionId} /> : null
}

function FollowedInChat({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const { answer: chat } = useHostAnswer(
    useCallback(() => hostBridge.binding.resolveSession(sessionId), [sessionId]),
    useCallback(
      (listener: () => void) =>
        hostBridge.binding.onChanged((changed) => {
          if (changed.sessionId === sessionId) listener()
        }),
      [sessionId],
    ),
  )
  if (!chat) return null
  const { channel, group } = chat
  const app = t(`im.names.${channel}`)
  // A group `Team` gives the app's name followed by ` · Team`. Without a group the app stands
  // alone, and a group with no visible name gets a general word.
  const name = group === undefined ? app : `${app} · ${visibleText(group) || t('im.mark.group')}`
  const release = async () => {
    const question = { title: t('im.mark.title', { name }), description: t('im.mark.hint') }
    if (!(await confirm({ ...question, confirmText: t('im.mark.confirm') }))) return
    await tellFailure(() => hostBridge.binding.release(sessionId))
  }
  return (
    <SessionMark
      icon={<MessageCircle size={14} />}
      text={t('im.mark.label', { name })}
      name={name}
      onClick={() => void release()}
    />
  )
}
