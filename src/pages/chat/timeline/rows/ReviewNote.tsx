/*
 * Shows the verdict of a permission review beside a tool call, as a shield with a sentence.
 * ReviewNote serves a single step, while FoldedReviewNotes sums up a group by counting several
 * approvals together and giving each refusal its own line. Both read the review from the message's
 * meta data and use the same test of what is worth telling, so that opening a step reveals
 * verdicts which stay silent while it is closed.
 */
import { type ReviewedPermission, readReviewedPermission } from '@marnu/maker-shared/permissionReview'
import { ShieldCheck, ShieldX } from 'lucide-react'
import { visibleText } from '../../../common/visibleText'
import { type Translate, useText } from '../../../texts'
import type { ToolActivity } from '../model/activities'
import type { ToolCall } from '../model/toolCalls'
import styles from './work.module.css'

const reviewOf = ({ message }: ToolCall) => readReviewedPermission(message.agentMeta?.permissionDecision)

/** What the user would want to know without looking for it: a verdict about something that does more than look around. */
const isNoteworthy = (call: ToolCall) => !['harmless', 'own-folder', undefined].includes(reviewOf(call)?.ground)

/** What was decided about a step without the user, and why. */
export function ReviewNote({ call, isOpen }: { readonly call: ToolCall; readonly isOpen: boolean }) {
  const t = useText()
  const review = reviewOf(call)
  if (!review || !(isOpen || isNoteworthy(call))) return null
  return <Note isAllowed={review.behavior === 'allow'} text={describe(review, t)} />
}

/** The same for steps that are folded away. */
export function FoldedReviewNotes({ activities }: { readonly activities: readonly ToolActivity[] }) {
  const t = useText()
  // Several activities can share one call; the Set makes it count once. Three approvals and one
  // refusal then give one line with the count 3 and one line for the refusal.
  const calls = [...new Set(activities.map(({ call }) => call))].filter(isNoteworthy)
  const refused = calls.filter((call) => reviewOf(call)?.behavior === 'deny')
  const allowed = calls.filter((call) => !refused.includes(call))
  return (
    <>
      {allowed.length > 1 ? (
        <Note isAllowed text={t('permissionReview.allowedSteps', { count: allowed.length })} />
      ) : (
        allowed.map((call) => <ReviewNote key={call.message.clientId} call={call} isOpen={false} />)
      )}
      {refused.map((call) => (
        <ReviewNote key={call.message.clientId} call={call} isOpen={false} />
      ))}
    </>
  )
}

function Note({ isAllowed, text }: { readonly isAllowed: boolean; readonly text: string }) {
  const Icon = isAllowed ? ShieldCheck : ShieldX
  return (
    <p className={styles.review}>
      <Icon size={12} aria-hidden />
      <span>{text}</span>
    </p>
  )
}

function describe({ behavior, ground, reason }: ReviewedPermission, t: Translate): string {
  if (behavior === 'deny') {
    return t('permissionReview.blocked', { reason: shown(reason) ?? t('permissionReview.because.against') })
  }
  // These three grounds share one phrase. Every other ground has a text key of its own, so a new
  // ground needs a text as well.
  const known = ground === 'always-asked' || ground === 'unclear' || ground === 'no-verdict' ? 'model' : ground
  return t('permissionReview.allowed', { reason: shown(reason) ?? t(`permissionReview.because.${known}`) })
}

/**
 * Line breaks and runs of blanks become one space, which keeps the reason in a single flowing
 * sentence.
 */
const shown = (reason: string | undefined) => reason && visibleText(reason.replace(/\s+/g, ' '))
