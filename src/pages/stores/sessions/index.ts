import { useCallback, useSyncExternalStore } from 'react'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { isCurrentOwner } from './isCurrentOwner'
import { LiveSessionStore } from './LiveSessionStore'
import { onNextFrame } from './onNextFrame'
import { sessionActivity } from './sessionActivity'
import type { SessionState } from './types'

export { canLoadMore } from './SessionHistory'
export {
  type AnswerDraft,
  HISTORY_NOT_LOADED,
  type QuestionDraft,
  type ReadingPlace,
  type SessionState,
  type SessionTurnStatus,
} from './types'

/** Every session that this page knows, kept in step with the host. */
export const sessionStore = new LiveSessionStore({
  bridge: hostBridge,
  schedule: onNextFrame,
  isCurrentOwner,
  onChanged: (state) => sessionActivity.follow(state, sessionStore.isViewed(state.sessionId)),
  onViewed: sessionActivity.see,
  warn: createPageLogger('renderer/sessions').warn,
  now: Date.now,
})

/**
 * A part of one session's state; the view renders again when that part changes. The selector must answer the same
 * identity for the same state: select what is there, derive in the view.
 */
export function useSession<Selected>(sessionId: string, selector: (state: SessionState) => Selected): Selected {
  const subscribe = useCallback((listener: () => void) => sessionStore.subscribe(sessionId, listener), [sessionId])
  return useSyncExternalStore(subscribe, () => selector(sessionStore.getSnapshot(sessionId)))
}
