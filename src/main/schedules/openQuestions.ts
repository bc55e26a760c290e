import type { Unsubscribe } from '../../shell/types'
import { createStops } from '../foundation/stops'
import type { SessionRecords } from '../sessions'

/** So long the user has time to answer. Then the agent hears that nobody did, and decides by itself. */
const ANSWER_LIMIT_MS = 30 * 60_000
/** A run that begins by itself does without what its folder would start and the user has not allowed yet. */
const FOLDER_LIMIT_MS = 0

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
    questions.onAsked(({ sessionId: of, request: { requestId, kind } }) => {
      if (of !== sessionId || !isOwnTurn()) return
      const dismiss = () => questions.dismiss(sessionId, requestId, 'nobody-answered')
      const limit = kind === 'folder_trust' ? FOLDER_LIMIT_MS : ANSWER_LIMIT_MS
      open.set(requestId, setTimeout(dismiss, limit).unref())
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
