import type { UserQuestion, UserQuestionRequest } from '@marnu/maker-shared/interactions'
import { MessageCircleQuestionMark } from 'lucide-react'
import { useId } from 'react'
import type { QuestionDraft } from '../../stores/sessions'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import styles from './interactions.module.css'
import { answerOf, answersOf, choose, EMPTY_DRAFT, type } from './questionAnswers'
import { type RequestCardProps, useAnswer } from './useAnswer'

/** Questions of the agent, one after the other, with a way back. */
export function QuestionCard({ request, answer, draft: entered, onDraft }: RequestCardProps<UserQuestionRequest>) {
  const t = useText()
  const [send, isSending] = useAnswer(answer)
  const { questions } = request
  const { step = 0, questions: drafts = [] } = entered
  const setStep = (next: number) => onDraft({ step: next })
  const question = questions[step]
  const draft = drafts[step] ?? EMPTY_DRAFT
  const isLast = step >= questions.length - 1
  const change = (next: QuestionDraft) =>
    onDraft({ questions: questions.map((_, index) => (index === step ? next : (drafts[index] ?? EMPTY_DRAFT))) })
  const finish = (given: readonly QuestionDraft[] = drafts) =>
    void send({ kind: 'ask_user_question', answers: answersOf(questions, given) })
  const dismiss = () => void send({ kind: 'ask_user_question', answers: {}, dismissed: true })
  if (!question) return null
  const canGoOn = answerOf(draft, question) !== ''
  const goOn = () => {
    if (!canGoOn) return
    if (isLast) finish()
    else setStep(step + 1)
  }
  return (
    <form
      className={styles.card}
      onSubmit={(event) => {
        event.preventDefault()
        goOn()
      }}
    >
      <Question key={step} question={question} draft={draft} onChange={change} />
      <div className={styles.actions}>
        <Button type="submit" variant="primary" busy={isSending} disabled={!canGoOn}>
          {t(isLast ? 'chat.question.answer' : 'chat.question.next')}
        </Button>
        {step > 0 && <Button onClick={() => setStep(step - 1)}>{t('chat.question.back')}</Button>}
        <Button variant="quiet" onClick={dismiss}>
          {t('chat.question.skip')}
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

interface QuestionProps {
  readonly question: UserQuestion
  readonly draft: QuestionDraft
  readonly onChange: (draft: QuestionDraft) => void
}

function Question({ question, draft, onChange }: QuestionProps) {
  const t = useText()
  const id = useId()
  const { options = [], multiSelect = false, isSecret = false } = question
  return (
    <fieldset className={styles.question}>
      <legend className={styles.title}>
        <MessageCircleQuestionMark size={15} />
        <span data-selectable>{question.question}</span>
      </legend>
      {options.length > 0 && (
        <div className={styles.options}>
          {options.map(({ label, description }) => (
            <label key={label} className={styles.option}>
              <input
                type={multiSelect ? 'checkbox' : 'radio'}
                name={id}
                checked={draft.chosen.includes(label)}
                onChange={() => onChange(choose(draft, label, question))}
              />
              <span>
                {label}
                {description && <small>{description}</small>}
              </span>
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
