/*
 * Chooses how a message appears in the timeline by its role, and hands it to a card, a bubble, an
 * answer or a dividing line. Messages with the user's role are sorted further, since some were
 * sent by the program and become a divider or nothing. Questions, plans, agent switches and memory
 * boundaries carry JSON in their content, which is parsed here and checked before it is drawn.
 * Answers also get plug-in cards, and the last one of a turn gets the actions and the usage.
 */
import { parseAgentKind } from '@marnu/maker-shared/agentKinds'
import { UPDATE_TRIGGER } from '@marnu/maker-shared/appUpdates'
import { isReviewFollowUp, LEARN_RUN_ROLE, MEMORY_CHANGE_ROLE, REVIEW_RUN_ROLE } from '@marnu/maker-shared/channels'
import { CONTEXT_OVERFLOW_REASON } from '@marnu/maker-shared/contextOverflow'
import { GOAL_TRIGGER } from '@marnu/maker-shared/goals'
import type { MessageRole } from '@marnu/maker-shared/messageRoles'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { readFailure } from '@marnu/maker-shared/turnFailures'
import { memo, useContext, useMemo } from 'react'
import { AGENT_NAMES } from '../../../common/agentNames'
import { Markdown } from '../../../markdown'
import { sessionStore, shownPart } from '../../../stores/sessions'
import { TASK_PROMPT_ROLE } from '../../../stores/sessions/subagents'
import { useText } from '../../../texts'
import { classNames } from '../../../ui/classNames'
import { LearnCard } from '../../learning'
import { MemoryLine } from '../../memory'
import { HistoryActions } from '../../messageActions'
import { ShareAnswer } from '../../pictures'
import { KeepPlan } from '../../planFile'
import { ReviewRunCard } from '../../reviewRuns'
import { RecordContext } from '../../taskFocus/recordContext'
import { TaskPrompt } from '../../taskFocus/TaskPrompt'
import type { MessageItem } from '../model/timelineItems'
import { userTurnUsage } from '../model/userTurnUsage'
import { PastFailure } from './ErrorNotice'
import { ShownMedia } from './GeneratedMedia'
import { GhostCards } from './GhostCards'
import { MessageActions } from './MessageActions'
import styles from './message.module.css'
import { RewriteNote } from './RewriteNote'
import { SpeakerHeading } from './SpeakerHeading'
import { UserMessage } from './UserMessage'
import { Thinking } from './WorkRows'

interface MessageRowProps {
  readonly item: MessageItem
  /** The last word of its turn, which the closing line follows. */
  readonly isFinal: boolean
}

/**
 * Drawn again only when the item or isFinal is another one, or a context or store read within
 * changes. An item changed in place would go unnoticed.
 */
export const MessageRow = memo(function MessageRow({ item, isFinal }: MessageRowProps) {
  const { message } = item
  // The cast lets the compiler check that every known role has a case. At run time the value may
  // still be one that isn't in the type.
  const role = message.role as MessageRole
  switch (role) {
    case REVIEW_RUN_ROLE:
      return <ReviewRunCard message={message} />
    case LEARN_RUN_ROLE:
      return <LearnCard message={message} />
    case MEMORY_CHANGE_ROLE:
      return <MemoryLine message={message} />
    case 'user':
      // The card above has the findings already.
      if (isReviewFollowUp(message)) return <Divider textKey="chat.reviewRun.sentBack" />
      // The line above it says the same.
      if (message.agentMeta?.originalSyntheticTrigger === CONTEXT_OVERFLOW_REASON) return null
      // These checks must come before UserMessage, or prompts made by the program would look as if
      // the user had typed them.
      if (message.agentMeta?.originalSyntheticTrigger === GOAL_TRIGGER) return <Divider textKey="goals.divider" />
      // The content is itself the line to show, so no text key is needed.
      if (message.agentMeta?.originalSyntheticTrigger === UPDATE_TRIGGER) {
        return <p className={styles.divider}>{message.content}</p>
      }
      if (message.agentMeta?.autoResume) return <Divider textKey="composer.continuation.done" />
      return <UserMessage message={message} />
    case TASK_PROMPT_ROLE:
      return <TaskPrompt message={message} />
    case 'thinking':
      // Thinking takes a list, as it can show several items. Here it gets one.
      return <Thinking items={[item]} />
    case 'assistant':
      return <Answer message={message} isFinal={isFinal} />
    case 'error':
      return <PastFailure failure={readFailure(message)} />
    case 'ask_user':
      return <AnsweredQuestions message={message} />
    case 'plan_review':
      return <ReviewedPlan message={message} />
    case 'agent_switch':
      return <SwitchedAgent message={message} />
    case 'compact_boundary':
      // Content that can't be parsed or has no trigger looks up the key 'undefined', finds nothing
      // and falls back to the compacted line.
      return <Divider textKey={BOUNDARIES[String(parseJsonRecord(message.content)?.trigger)] ?? 'chat.compacted'} />
    case 'image':
      return <ShownMedia message={message} />
    // The work of a turn has rows of its own, and the others are for the host.
    case 'tool_use':
    case 'tool_result':
    case 'context_rebuild':
    case 'message_tombstone':
    case 'lease':
      return null
    default:
      // Reached at run time by unknown roles. For the compiler the role is of type never here, and
      // a role added to MessageRole without a case breaks the build.
      return drawNothing(role)
  }
})

/** Peers and other versions write roles of their own. One of ours that was forgotten above doesn't compile. */
const drawNothing = (_role: never) => null

/**
 * An answer of the agent, also while it streams in. Rewrite note and plug-in cards stand below any
 * answer, the actions only below the final one.
 */
function Answer({ message, isFinal }: { readonly message: SessionMessage; readonly isFinal: boolean }) {
  const t = useText()
  const recordId = useContext(RecordContext)
  // Worked out for the final answer alone. It reads a snapshot of the record without subscribing,
  // so later changes to other messages don't bring it up to date until one of the dependencies
  // changes.
  const usage = useMemo(
    () => (isFinal ? userTurnUsage(shownPart(sessionStore.getSnapshot(recordId)).messages, message) : undefined),
    [isFinal, recordId, message],
  )
  // Kept as the same array between renders, because GhostCards uses it as a dependency and would
  // look up its cards again for a new one.
  const places = useMemo(() => [message.clientId], [message.clientId])
  return (
    <article
      className={classNames(styles.answer, isOfProgram(message) && styles.ofProgram)}
      aria-label={t('chat.speaker.agent')}
      data-said={message.clientId}
    >
      <SpeakerHeading name={t('chat.speaker.agent')} />
      <Markdown text={message.content} isStreaming={message.isStreaming} />
      <RewriteNote message={message} />
      <GhostCards places={places} />
      {isFinal && (
        <MessageActions text={message.content} createdAt={message.createdAt} usage={usage}>
          <ShareAnswer />
          <HistoryActions message={message} />
        </MessageActions>
      )}
    </article>
  )
}

/** No model has written it: it is the output of a command, whose lines are lines. */
function isOfProgram({ agentMeta }: SessionMessage): boolean {
  const { turnUsageDetails: usage } = agentMeta ?? {}
  // The total must be there and be exactly zero. An answer without usage details, such as one
  // whose usage isn't known, counts as the model's.
  return isRecord(usage) && usage.totalTokens === 0
}

/**
 * Questions and their answers as they were given, once they are no longer pending. Content that
 * can't be parsed has no list of questions and draws nothing.
 */
function AnsweredQuestions({ message }: { readonly message: SessionMessage }) {
  const t = useText()
  const { questions, answers, status } = parseJsonRecord(message.content) ?? {}
  const given = isRecord(answers) ? answers : {}
  // An open question stands with the other requests.
  if (status === 'pending' || !Array.isArray(questions)) return null
  return (
    <dl className={styles.record} data-selectable data-said={message.clientId}>
      {questions.filter(isRecord).map(({ id, question, isSecret }) => {
        // A secret answer is masked without being looked up. Others are sought by the question's
        // id and then by its wording: for id 'a' and question 'Go on?', both { a: 'Yes' } and {
        // 'Go on?': 'Yes' } give 'Yes'. Anything but a filled string shows as unanswered.
        const answer = isSecret ? '••••••' : (given[String(id)] ?? given[String(question)])
        return (
          <div key={`${id} ${question}`}>
            <dt>{String(question)}</dt>
            <dd>{typeof answer === 'string' && answer ? answer : t('chat.question.unanswered')}</dd>
          </div>
        )
      })}
    </dl>
  )
}

function ReviewedPlan({ message }: { readonly message: SessionMessage }) {
  const t = useText()
  const { plan, status, feedback } = parseJsonRecord(message.content) ?? {}
  // A plan still under review isn't drawn here, and neither is a record without the plan's text.
  if (status === 'pending' || typeof plan !== 'string') return null
  // Three spellings count as approval. Every other status, a missing one too, is shown as
  // declined.
  const isApproved = status === 'approved' || status === 'allow' || status === 'accepted'
  return (
    <section className={styles.plan} data-said={message.clientId}>
      <h2>{t(isApproved ? 'chat.planReview.approved' : 'chat.planReview.declined')}</h2>
      <Markdown text={plan} />
      {typeof feedback === 'string' && feedback && <p className={styles.feedback}>{feedback}</p>}
      <KeepPlan plan={plan} />
    </section>
  )
}

function SwitchedAgent({ message }: { readonly message: SessionMessage }) {
  // A kind that isn't recognised gets the general line, so no raw value reaches the page.
  const agent = parseAgentKind(parseJsonRecord(message.content)?.toAgentKind)
  return agent ? (
    <Divider textKey="chat.continuedWith" target={AGENT_NAMES[agent]} />
  ) : (
    <Divider textKey="chat.switchedAgent" />
  )
}

/** By what has shortened the agent's memory. By default a summary within the conversation has. */
const BOUNDARIES: Readonly<Record<string, DividerText>> = {
  clear: 'chat.cleared',
  'context-overflow': 'chat.contextFull.line',
  'model-window-switch': 'chat.contextFull.line',
  'not-compacted': 'chat.notCompacted',
}

/**
 * The keys a divider may use. Naming them one by one lets the compiler catch a mistyped key, in
 * BOUNDARIES as well.
 */
type DividerText =
  | 'chat.reviewRun.sentBack'
  | 'composer.continuation.done'
  | 'goals.divider'
  | 'chat.continuedWith'
  | 'chat.switchedAgent'
  | 'chat.compacted'
  | 'chat.notCompacted'
  | 'chat.cleared'
  | 'chat.contextFull.line'

/**
 * The target is handed to every text and is empty by default. Above, only the line that names the
 * next agent sets it.
 */
function Divider({ textKey, target = '' }: { readonly textKey: DividerText; readonly target?: string }) {
  const t = useText()
  return <p className={styles.divider}>{t(textKey, { target })}</p>
}
