/*
 * A small form that sends a further prompt to one run of a subagent. The prompt and whether it is
 * being sent are its only state.
 */
import { type FormEvent, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { bridgeOf } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { TextInput } from '../../ui/Field'
import styles from './taskFocus.module.css'

/** Gives a subagent that has ended something more to do. */
export function ResumeTask({ sessionId, runId }: { readonly sessionId: string; readonly runId: string }) {
  const t = useText()
  const [prompt, setPrompt] = useState('')
  const [isSending, setSending] = useState(false)
  const send = async (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // Blank input or a second submit during sending starts nothing.
    if (isSending || !prompt.trim()) return
    setSending(true)
    await tellFailure(async () => {
      // The field is emptied only after this call has succeeded, so a failure leaves the words
      // there for another try.
      await bridgeOf(sessionId).maker.subagents.resume(sessionId, runId, prompt)
      setPrompt('')
    })
    setSending(false)
  }
  return (
    <form className={styles.resume} onSubmit={(event) => void send(event)}>
      <TextInput
        className={styles.resumePrompt}
        aria-label={t('subagents.resume.label')}
        placeholder={t('subagents.resume.placeholder')}
        value={prompt}
        onValueChange={setPrompt}
      />
      <Button type="submit" busy={isSending} disabled={!prompt.trim()}>
        {t('subagents.resume.send')}
      </Button>
    </form>
  )
}
