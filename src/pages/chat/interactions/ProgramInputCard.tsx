/*
 * Takes one typed value and hands it straight to the host bridge under the request's id, while a
 * refusal leaves by another way, as a deny decision through `answer`. Each way has a busy state of
 * its own: isSending for the text, isRefusing for the refusal. The field and its send button are
 * there only while the store gives no computer in view; otherwise refusing is all that the card
 * offers.
 */
import type { InputHandoffRequest } from '@marnu/maker-shared/interactions'
import { KeyRound } from 'lucide-react'
import { type FormEvent, useId, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { useComputerInView } from '../../stores/devices/ComputerInView'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { TextField } from '../../ui/Field'
import { notices } from '../../ui/notices'
import { AnswerButton } from './AnswerButton'
import styles from './interactions.module.css'
import { type RequestCardProps, useAnswer } from './useAnswer'

/**
 * Leaves out draft and onDraft: the text lives in the card's own state and is never handed on as a
 * draft.
 */
type ProgramInputCardProps = Pick<RequestCardProps<InputHandoffRequest>, 'request' | 'answer'>

/** A program that an agent has started waits for a password or the like. It goes from here to that program alone. */
export function ProgramInputCard({ request, answer }: ProgramInputCardProps) {
  const t = useText()
  const titleId = useId()
  const [send, isRefusing] = useAnswer(answer)
  const [text, setText] = useState('')
  const [isSending, setSending] = useState(false)
  // program may be missing. Only an isSecret of exactly false opens the field as plain text, so a
  // missing program or flag still gets a password field.
  const { requestId, purpose, site, program } = request
  // What goes over the line to another computer could be read on its way.
  const isHere = useComputerInView() === undefined
  const submit = async (event: FormEvent) => {
    // Without this the browser would submit the form by itself and load the page anew.
    event.preventDefault()
    setSending(true)
    await tellFailure(async () => {
      // A false result brings the notice that it was too late; an error thrown by the bridge goes
      // to tellFailure instead.
      if (!(await hostBridge.programInput.submit(requestId, text))) notices.warning(t('chat.programInput.late'))
    })
    // Runs after a late answer as well as an accepted one, so no secret stays in the state, and
    // the emptied field disables the send button again.
    setText('')
    setSending(false)
  }
  return (
    <form className={styles.card} aria-labelledby={titleId} onSubmit={(event) => void submit(event)}>
      <h2 id={titleId} className={styles.title}>
        <KeyRound size={15} />
        <span>{t('chat.programInput.title')}</span>
      </h2>
      <p className={styles.hint}>{t(isHere ? 'chat.programInput.private' : 'chat.programInput.elsewhere')}</p>
      <div className={styles.subject}>
        <p className={styles.path}>{visibleText(site)}</p>
        <blockquote>{visibleText(purpose)}</blockquote>
      </div>
      {isHere && (
        <TextField
          type={program?.isSecret === false ? 'text' : 'password'}
          autoComplete="off"
          label={t(program?.isSecret === false ? 'chat.programInput.answer' : 'chat.programInput.secret')}
          value={text}
          disabled={isSending}
          onValueChange={setText}
        />
      )}
      <div className={styles.actions}>
        {isHere && (
          <Button variant="primary" type="submit" busy={isSending} disabled={!text}>
            {t('chat.programInput.send')}
          </Button>
        )}
        <AnswerButton
          answer="deny"
          variant="quiet"
          busy={isRefusing}
          onClick={() => void send({ kind: 'input_handoff', behavior: 'deny' })}
        >
          {t('chat.inputHandoff.refuse')}
        </AnswerButton>
      </div>
    </form>
  )
}
