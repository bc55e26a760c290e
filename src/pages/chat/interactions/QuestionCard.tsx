/*
 * Shows the questions of one request step by step and sends all answers in a single decision at
 * the last one. The step and the drafts are not held here: they come in as `draft` and go out
 * through `onDraft`, so a change shows once it returns as new props. choose and type make the next
 * draft, answerOf decides whether the user may go on, and answersOf turns the drafts into what is
 * sent.
 */
import type { UserQuestion, UserQuestionRequest } from '@marnu/maker-shared/interactions'
import { MessageCircleQuestionMark } from 'lucide-react'
import { useEffect, useId, useRef } from 'react'
import type { QuestionDraft } from '../../stores/sessions'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { useReading } from '../../ui/useReading'
import styles from './interactions.module.css'
import { answerOf, answersOf, choose, EMPTY_DRAFT, type } from './questionAnswers'
import { type RequestCardProps, useAnswer } from './useAnswer'

/** Questions of the agent, one after the other, with a way back. */
export function QuestionCard({ request, answer, draft: entered, onDraft }: RequestCardProps<UserQuestionRequest>) {
  const t = useText()
  const [send, isSending] = useAnswer(answer)
  const { questions } = request
  // A request that nobody has touched has neither step nor drafts. The list may also be shorter
  // than the questions, and each gap is read as EMPTY_DRAFT.
  const { step = 0, questions: drafts = [] } = entered
  const question = questions[step]
  const draft = drafts[step] ?? EMPTY_DRAFT
  const isLast = step >= questions.length - 1
  // Gives a list as long as the questions, so that places keep matching. With three questions,
  // step 1 and no drafts yet, it is [EMPTY_DRAFT, next, EMPTY_DRAFT].
  const withDraft = (next: QuestionDraft) =>
    questions.map((_, index) => (index === step ? next : (drafts[index] ?? EMPTY_DRAFT)))
  /** To the next question, or the answers to the agent. */
  const goOn = (given: readonly QuestionDraft[]) => {
    // Drafts and step go up in one patch. Skipping needs this, since the draft it has emptied is
    // in `given` but not yet in `drafts`.
    if (!isLast) return onDraft({ questions: given, step: step + 1 })
    // Read from `given` for the same reason: on the last step a skipped question must not be sent
    // with what was entered before.
    const answers = answersOf(questions, given)
    const isAnswered = Object.keys(answers).length > 0
    // If every question was skipped, the record is empty, and dismissed tells this apart from an
    // answer. Otherwise the field is left out altogether.
    void send({ kind: 'ask_user_question', answers, ...(isAnswered ? {} : { dismissed: true }) })
  }
  // Both hooks stand before the early return, since React needs the same hooks in the same order
  // at every render.
  const place = useStepFocus(step)
  const glance = useReading(question)
  // Reached with an empty list of questions or a step outside it.
  if (!question) return null
  // Blanks alone are no answer, except for a secret, which answerOf does not trim.
  const canGoOn = answerOf(draft, question) !== ''
  return (
    <form
      ref={place}
      className={styles.card}
      onSubmit={(event) => {
        event.preventDefault()
        if (canGoOn) goOn(drafts)
      }}
    >
      <p className={styles.from}>
        <MessageCircleQuestionMark size={14} />
        {t('chat.question.from')}
      </p>
      <Question
        key={step}
        question={question}
        draft={draft}
        onChange={(next) => onDraft({ questions: withDraft(next) })}
      />
      <div className={styles.actions}>
        <Button
          type="submit"
          variant="primary"
          busy={isSending}
          disabled={!canGoOn}
          reading={glance}
          aria-keyshortcuts="Enter"
        >
          {t(isLast ? 'chat.question.answer' : 'chat.question.next')}
        </Button>
        {step > 0 && <Button onClick={() => onDraft({ step: step - 1 })}>{t('chat.question.back')}</Button>}
        <Button variant="quiet" reading={glance} onClick={() => goOn(withDraft(EMPTY_DRAFT))}>
          {t(questions.length > 1 ? 'chat.question.skipOne' : 'chat.question.skip')}
        </Button>
        {questions.length > 1 && (
          <span className={styles.progress}>
            {t('chat.question.progress', { step: step + 1, count: questions.length })}
          </span>
        )}
      </div>
    </form>
  )
}

/** The next question takes the focus, which stood on a button that is gone, and so it is read out. */
function useStepFocus(step: number) {
  const place = useRef<HTMLFormElement>(null)
  const shown = useRef(step)
  useEffect(() => {
    // At the first render both are equal and the focus stays where it is. Later a step forward or
    // back moves it to the first input, which is the new question's, since effects run after the
    // form has been updated.
    if (shown.current !== step) place.current?.querySelector('input')?.focus()
    shown.current = step
  }, [step])
  return place
}

interface QuestionProps {
  readonly question: UserQuestion
  readonly draft: QuestionDraft
  /**
   * Takes the whole next draft, not a patch: withDraft puts it in place of the old one.
   */
  readonly onChange: (draft: QuestionDraft) => void
}

function Question({ question, draft, onChange }: QuestionProps) {
  const t = useText()
  // Serves as the shared name of the inputs, which makes the radio buttons one group for the
  // browser and keeps them apart from those of another question.
  const id = useId()
  // Without options the text field is the only way to answer, and its placeholder changes
  // accordingly.
  const { options = [], multiSelect = false, isSecret = false } = question
  return (
    <fieldset className={styles.question}>
      <legend className={styles.asked} data-selectable>
        {question.question}
      </legend>
      {options.length > 0 && (
        <div className={styles.options}>
          {options.map(({ label, description }, index) => (
            <label key={label} className={styles.option}>
              <input
                type={multiSelect ? 'checkbox' : 'radio'}
                name={id}
                aria-keyshortcuts={index < 9 ? String(index + 1) : undefined}
                checked={draft.chosen.includes(label)}
                onChange={() => onChange(choose(draft, label, question))}
              />
              <span>
                {label}
                {description && <small>{description}</small>}
              </span>
              {index < 9 && (
                <span aria-hidden className={styles.key}>
                  {index + 1}
                </span>
              )}
            </label>
          ))}
        </div>
      )}
      <input
        className={styles.ownAnswer}
        type={isSecret ? 'password' : 'text'}
        autoComplete="off"
        value={draft.typed}
        aria-label={t('chat.question.own')}
        placeholder={t(options.length ? 'chat.question.own' : 'chat.question.type')}
        onChange={(event) => onChange(type(draft, event.currentTarget.value, question))}
      />
    </fieldset>
  )
}
