import { useCallback } from 'react'
import { useNavigate } from 'react-router'
import { sessionPath } from '../../common/places'
import { noteViewOpening } from '../../common/viewOpening'
import { chatSelection } from '../../stores/chatSelection'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'
import { NEW_SESSION, type PaneSide } from './paneTree'
import { sessionPanes } from './SessionPaneStore'

const PROBLEMS = {
  itself: 'workspace.alreadyHere',
  'too-many': 'workspace.tooManyPanes',
  'no-room': 'workspace.noRoom',
} as const

/** Opens a session beside the one in use, which stays where it is. */
export function useOpenBeside(): (sessionId: string) => void {
  const navigate = useNavigate()
  return useCallback(
    (sessionId) => {
      const selection = chatSelection.getSnapshot()
      const anchorId = selection?.kind === 'session' ? selection.sessionId : NEW_SESSION
      if (!selection || addBeside(sessionId, anchorId)) void navigate(sessionPath(sessionId))
    },
    [navigate],
  )
}

/** False, with a notice that tells why, when there is no place for it. */
export function addBeside(sessionId: string, anchorId: string, side?: PaneSide): boolean {
  const panes = sessionPanes()
  const reason = panes.getAddBlockReason(sessionId, anchorId, side)
  if (reason) notices.info(translate(PROBLEMS[reason]))
  noteViewOpening()
  return panes.addSession(sessionId, anchorId, side)
}
