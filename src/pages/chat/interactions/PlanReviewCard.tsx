/*
 * Shows the agent's plan and lets the user approve it, send it back with a wish, or dismiss it.
 * The text field decides which of the first two is possible: as soon as it holds more than blanks,
 * the button to revise takes the place of the one to approve. The text lives in the draft and not
 * in the component.
 */
import type { PlanReviewRequest } from '@marnu/maker-shared/interactions'
import { ListChecks } from 'lucide-react'
import { useId } from 'react'
import { Markdown } from '../../markdown'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { useReading } from '../../ui/useReading'
import { KeepPlan } from '../planFile'
import { AnswerButton } from './AnswerButton'
import styles from './interactions.module.css'
import { SubjectBox } from './SubjectBox'
import { type RequestCardProps, useAnswer } from './useAnswer'

/** A plan that the agent follows once the user agrees, or changes by what they write. */
export function PlanReviewCard({ request, answer, draft, onDraft }: RequestCardProps<PlanReviewRequest>) {
  const t = useText()
  const titleId = useId()
  const [send, isSending] = useAnswer(answer)
  const reading = useReading()
  const glance = useReading()
  // A missing draft becomes an empty string, which keeps the input controlled from the first
  // render.
  const { reason: feedback = '' } = draft
  // Blanks alone are no wish, so approving stays possible; "  shorter " is sent as "shorter".
  const wish = feedback.trim()
  return (
    <form
      className={styles.card}
      aria-labelledby={titleId}
      onSubmit={(event) => {
        event.preventDefault()
        // Enter in the field can submit the form without a wish as well. Then nothing is sent, and
        // the plan is neither approved nor refused by it. A revision and a dismissal are both
        // denials: the first carries a reason, the second the dismissed flag.
        if (wish) void send({ kind: 'plan_review', behavior: 'deny', reason: wish })
      }}
    >
      <h2 id={titleId} className={styles.title}>
        <ListChecks size={15} />
        {t('chat.planReview.title')}
      </h2>
      <SubjectBox reading={reading}>
        <Markdown text={request.plan} />
      </SubjectBox>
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
          <AnswerButton
            answer="allow"
            variant="primary"
            busy={isSending}
            reading={reading}
            onClick={() => void send({ kind: 'plan_review', behavior: 'allow' })}
          >
            {t('chat.planReview.approve')}
          </AnswerButton>
        )}
        <AnswerButton
          answer="deny"
          variant="quiet"
          reading={glance}
          onClick={() => void send({ kind: 'plan_review', behavior: 'deny', dismissed: true })}
        >
          {t('chat.planReview.dismiss')}
        </AnswerButton>
        <KeepPlan plan={request.plan} />
      </div>
    </form>
  )
}
