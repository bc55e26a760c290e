import type { InteractionDecision } from '@marnu/maker-shared/interactions'
import { useCallback } from 'react'
import { sessionStore, useSession } from '../../stores/sessions'
import { describeFailure, useText } from '../../texts'
import { notices } from '../../ui/notices'
import { MarkdownPlaceProvider } from '../markdown'
import styles from './interactions.module.css'
import { PermissionCard } from './PermissionCard'
import { PlanReviewCard } from './PlanReviewCard'
import { QuestionCard } from './QuestionCard'

/** What the running turn asks the user: the oldest request first, one at a time. */
export function PendingInteractions({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const interactions = useSession(sessionId, (state) => state.interactions)
  const workingDir = useSession(sessionId, (state) => state.row?.workingDir ?? null)
  const [request] = interactions
  const requestId = request?.requestId ?? ''
  const answer = useCallback(
    async (decision: InteractionDecision) => {
      try {
        await sessionStore.answer(sessionId, requestId, decision)
      } catch (failure) {
        notices.error(describeFailure(failure))
        throw failure
      }
    },
    [sessionId, requestId],
  )
  if (!request) return null
  return (
    <MarkdownPlaceProvider value={{ workingDir }}>
      <section className={styles.requests} aria-label={t('chat.interaction.label')}>
        {request.kind === 'permission' && <PermissionCard key={requestId} request={request} answer={answer} />}
        {request.kind === 'ask_user_question' && <QuestionCard key={requestId} request={request} answer={answer} />}
        {request.kind === 'plan_review' && <PlanReviewCard key={requestId} request={request} answer={answer} />}
        {interactions.length > 1 && (
          <p className={styles.more}>{t('chat.interaction.more', { count: interactions.length - 1 })}</p>
        )}
      </section>
    </MarkdownPlaceProvider>
  )
}
