import type { Unsubscribe } from '../../shell/types'
import { createStops } from '../foundation/stops'
import type { SessionRecords } from '../sessions'

/** So long the user has time to answer. Then the agent hears that nobody did, and decides by itself. */
const ANSWER_LIMIT_MS = 30 * 60_000

export interface OpenQuestionsDeps {
  readonly records: Pick<SessionRecords, 'questions'>
}

/** Keeps what a run asks from holding it for ever: nobody may be there. */
export function watchQuestions(
  { records: { questions } }: OpenQuestionsDeps,
  sessionId: string,
  { isOwnTurn, setWaiting }: { readonly isOwnTurn: () => boolean; readonly setWaiting: (isWaiting: boolean) => void },
): Unsubscribe {
  const open = new Map<string, NodeJS.Timeout>()
  const stops = createStops()
  stops.add(
    questions.onAsked(({ sessionId: of, request: { requestId } }) => {
      if (of !== sessionId || !isOwnTurn()) return
      const dismiss = () => questions.dismiss(sessionId, requestId, 'nobody-answered')
      open.set(requestId, setTimeout(dismiss, ANSWER_LIMIT_MS).unref())
      setWaiting(true)
    }),
    questions.onSettled(({ sessionId: of, request: { requestId } }) => {
      if (of !== sessionId) return
      clearTimeout(open.get(requestId))
      open.delete(requestId)
      setWaiting(open.size > 0)
    }),
    () => {
      for (const timer of open.values()) clearTimeout(timer)
    },
  )
  return stops.dispose
}
