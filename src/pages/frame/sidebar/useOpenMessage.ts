import { useCallback } from 'react'
import { useNavigate } from 'react-router'
import { showMessage } from '../../stores/sessions/messagePlaces'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'
import { sessionPath } from './useSessionActions'

/** Opens a session, at one of its messages when that is given. */
export function useOpenMessage(): (sessionId: string, clientId?: string) => void {
  const navigate = useNavigate()
  return useCallback(
    (sessionId, clientId) => {
      void navigate(sessionPath(sessionId))
      if (!clientId) return
      void showMessage(sessionId, clientId).then((isShown) => {
        if (!isShown) notices.info(translate('sessionList.messageNotReached'))
      })
    },
    [navigate],
  )
}
