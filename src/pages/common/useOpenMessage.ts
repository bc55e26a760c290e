import { useCallback } from 'react'
import { useNavigate } from 'react-router'
import { showMessage } from '../stores/sessions/messagePlaces'
import { translate } from '../texts'
import { notices } from '../ui/notices'
import { sessionPath } from './places'

/** Opens a session, at one of its messages when that is given. `show` leads to more than the message. */
export function useOpenMessage(): (sessionId: string, clientId?: string, show?: typeof showMessage) => void {
  const navigate = useNavigate()
  return useCallback(
    (sessionId, clientId, show = showMessage) => {
      void navigate(sessionPath(sessionId))
      if (!clientId) return
      void show(sessionId, clientId).then((isShown) => {
        if (!isShown) notices.info(translate('sessionList.messageNotReached'))
      })
    },
    [navigate],
  )
}
