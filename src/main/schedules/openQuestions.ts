import { sessionChannels } from '@marnu/maker-shared/channels'
import type { Unsubscribe } from '../../shell/types'
import type { Router } from '../foundation/router'
import type { SessionRecords } from '../sessions'

/** So long the user has time to answer. Then the agent hears that nobody did, and decides by itself. */
const ANSWER_LIMIT_MS = 30 * 60_000

const { onInteractionRequest, onInteractionDismissed } = sessionChannels.maker

export interface OpenQuestionsDeps {
  readonly router: Pick<Router, 'onPush'>
  readonly records: Pick<SessionRecords, 'questions'>
}

/** Keeps what a run asks from holding it for ever: nobody may be there. */
export function watchQuestions(
  { router, records }: OpenQuestionsDeps,
  sessionId: string,
  { isOwnTurn, setWaiting }: { readonly isOwnTurn: () => boolean; readonly setWaiting: (isWaiting: boolean) => void },
): Unsubscribe {
  const open = new Map<string, NodeJS.Timeout>()
  const stopListening = router.onPush((channel, payload) => {
    if (channel === onInteractionRequest.name) {
      const { sessionId: of, request } = payload as NonNullable<typeof onInteractionRequest.types>
      if (of !== sessionId || !isOwnTurn()) return
      const dismiss = () => records.questions.dismiss(sessionId, request.requestId, 'nobody-answered')
      open.set(request.requestId, setTimeout(dismiss, ANSWER_LIMIT_MS).unref())
    } else if (channel === onInteractionDismissed.name) {
      const { sessionId: of, requestId } = payload as NonNullable<typeof onInteractionDismissed.types>
      if (of !== sessionId) return
      clearTimeout(open.get(requestId))
      open.delete(requestId)
    } else return
    setWaiting(open.size > 0)
  })
  return () => {
    stopListening()
    for (const timer of open.values()) clearTimeout(timer)
  }
}
