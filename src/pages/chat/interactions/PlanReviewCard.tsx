import type { PlanReviewRequest } from '@marnu/maker-shared/interactions'
import { ListChecks } from 'lucide-react'
import { useId } from 'react'
import { Markdown } from '../../markdown'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { KeepPlan } from '../planFile'
import styles from './interactions.module.css'
import { type RequestCardProps, useAnswer } from './useAnswer'

/** A plan that the agent follows once the user agrees, or changes by what they write. */
export function PlanReviewCard({ request, answer, draft, onDraft }: RequestCardProps<PlanReviewRequest>) {
  const t = useText()
  const titleId = useId()
  const [send, isSending] = useAnswer(answer)
  const { reason: feedback = '' } = draft
  const wish = feedback.trim()
  return (
    <form
      className={styles.card}
      aria-labelledby={titleId}
      onSubmit={(event) => {
        event.preventDefault()
        if (wish) void send({ kind: 'plan_review', behavior: 'deny', reason: wish })
      }}
    >
      <h2 id={titleId} className={styles.title}>
        <ListChecks size={15} />
        {t('chat.planReview.title')}
      </h2>
      <div className={styles.planText}>
        <Markdown text={request.plan} />
      </div>
      <input
        className={styles.ownAnswer}
        value={feedback}
        aria-label={t('chat.planReview.feedback')}
        placeholder={t('chat.planReview.feedback')}
        onChange={(event) => onDraft({ reason: event.currentTarget.value })}
      />
      <div className={styles.actions}>
        {wish ? (
          <Button type="submit" variant="primary" busy={isSending}>
            {t('chat.planReview.revise')}
          </Button>
        ) : (
          <Button
            variant="primary"
            busy={isSending}
            onClick={() => void send({ kind: 'plan_review', behavior: 'allow' })}
          >
            {t('chat.planReview.approve')}
          </Button>
        )}
        <Button variant="quiet" onClick={() => void send({ kind: 'plan_review', behavior: 'deny', dismissed: true })}>
          {t('chat.planReview.dismiss')}
        </Button>
        <KeepPlan plan={request.plan} />
      </div>
    </form>
  )
}
