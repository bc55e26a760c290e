import { useLocation } from 'react-router'
import { isOutsideChat } from '../../common/places'
import { chatSelection } from '../../stores/chatSelection'
import { useStore } from '../../ui/useStore'

/** The session that the chat section shows, or null while it shows none. */
export function useOpenSessionId(): string | null {
  const isElsewhere = isOutsideChat(useLocation().pathname)
  const sessionId = useStore(chatSelection, (selection) => (selection?.kind === 'session' ? selection.sessionId : null))
  return isElsewhere ? null : sessionId
}
