import { useEffect, useRef } from 'react'
import { createPageLogger } from '../../log'
import { canLoadMore, sessionStore, useSession } from '../../stores/sessions'
import { missingOfPlan } from './model/currentPlan'

const log = createPageLogger('renderer/timeline')

/** A plan that was made longer ago is not looked for. */
const MAX_PAGES = 5

/** Reads on while what is loaded doesn't tell the plan that the agent follows. For the line that shows it. */
export function useWholePlan(sessionId: string): void {
  const canLoad = useSession(sessionId, (state) => !state.excerpt && canLoadMore(state))
  const oldest = useSession(sessionId, ({ messages }) => messages[0]?.clientId)
  const pages = useRef(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is missing changes with each page
  useEffect(() => {
    const missing = missingOfPlan(sessionStore.getSnapshot(sessionId).messages)
    if (typeof missing === 'object') {
      sessionStore
        .complete(sessionId, missing.resultId)
        .catch((failure: unknown) => log.warn('the plan could not be read', failure))
      return
    }
    // Most conversations have no plan, so that one is not looked for long.
    if (!missing || !canLoad || pages.current >= (missing === 'plan' ? 1 : MAX_PAGES)) return
    pages.current++
    void sessionStore.loadMore(sessionId)
  }, [sessionId, canLoad, oldest])
}
