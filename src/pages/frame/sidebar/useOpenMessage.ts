import { useCallback } from 'react'
import { useNavigate } from 'react-router'
import { sessionPath } from '../../common/places'
import { showMessage } from '../../stores/sessions/messagePlaces'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'
import { showFoundWords } from '../findInPage/foundWords'

/** Opens a session, at one of its messages when that is given, and there at the words that were searched for. */
export function useOpenMessage(): (sessionId: string, clientId?: string, query?: string) => void {
  const navigate = useNavigate()
  return useCallback(
    (sessionId, clientId, query) => {
      void navigate(sessionPath(sessionId))
      if (!clientId) return
      const shown = query ? showFoundWords(sessionId, clientId, query) : showMessage(sessionId, clientId)
      void shown.then((isShown) => {
        if (!isShown) notices.info(translate('sessionList.messageNotReached'))
      })
    },
    [navigate],
  )
}
