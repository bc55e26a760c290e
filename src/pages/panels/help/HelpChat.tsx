/*
 * Draws the help conversation and takes the user's questions. Messages, waiting and the last
 * failure come from the given HelpStore, and sending, stopping and asking again go back to it; the
 * text being written is held here. A failure offers a way on: the provider settings when there is
 * no agent, otherwise another try. An unseen status line tells screen readers that an answer is
 * awaited or has come.
 */
import { CircleHelp } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import { settingsPath } from '../../common/settingsPath'
import { Markdown } from '../../markdown'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import unseen from '../../ui/unseen.module.css'
import { useStore } from '../../ui/useStore'
import { HelpStatusBubble } from './HelpStatusBubble'
import type { HelpStore } from './HelpStore'
import styles from './help.module.css'

/** Questions about the app, with their answers. */
export function HelpChat({ conversation }: { readonly conversation: HelpStore }) {
  const t = useText()
  const navigate = useNavigate()
  const { messages, pending, failure } = useStore(conversation)
  const [text, setText] = useState('')
  const field = useRef<HTMLTextAreaElement>(null)
  const end = useRef<HTMLDivElement>(null)
  // Remembers that something was awaited since the mount, so that a conversation restored from
  // storage isn't announced as just answered.
  const hasWaited = useRef(false)
  if (pending) hasWaited.current = true

  useEffect(() => field.current?.focus(), [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them adds something at the end.
  useEffect(() => void end.current?.scrollIntoView({ block: 'nearest' }), [messages, pending, failure])

  // The Enter key and the form both lead here, so one guard serves both: while an answer is
  // awaited nothing is sent, and the text stays in the field.
  const send = () => {
    if (pending || !text.trim()) return
    // Cleared without waiting for the answer, so that the next question can be written meanwhile.
    // The text read below is still that of this draw.
    setText('')
    void conversation.ask(text.trim())
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // With Shift, Enter makes a new line, and during composition it belongs to the input method.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    // Otherwise the same key press would also put a line break into the field.
    event.preventDefault()
    send()
  }
  return (
    <>
      <div className={styles.messages}>
        {messages.length === 0 && (
          <EmptyState
            compact
            icon={<CircleHelp size={20} />}
            title={t('settings.help.emptyTitle')}
            text={t('settings.help.emptyText')}
          />
        )}
        {messages.map((message) => (
          <div key={message.id} className={styles[message.role]}>
            <h3 className={unseen.unseen}>
              {t(message.role === 'user' ? 'settings.help.you' : 'settings.help.assistant')}
            </h3>
            {message.role === 'user' ? <p data-selectable>{message.text}</p> : <Markdown text={message.text} />}
          </div>
        ))}
        {pending && <HelpStatusBubble label={t('settings.help.pending')} />}
        {failure && (
          <div role="alert" className={styles.failure}>
            <p>{t(`settings.help.failure.${failure}`)}</p>
            {failure === 'no-agent' ? (
              <Button size="small" onClick={() => void navigate(settingsPath('providers'))}>
                {t('settings.help.openProviders')}
              </Button>
            ) : (
              <Button size="small" onClick={() => void conversation.askAgain()}>
                {t('settings.help.retry')}
              </Button>
            )}
          </div>
        )}
        <div ref={end} />
      </div>
      <span role="status" className={unseen.unseen}>
        {pending ? t('settings.help.pending') : hasWaited.current && !failure && t('settings.help.answered')}
      </span>
      <form
        className={styles.question}
        onSubmit={(event) => {
          // Keeps the browser from submitting the form itself, which would load the page anew.
          event.preventDefault()
          send()
        }}
      >
        <textarea
          ref={field}
          rows={2}
          maxLength={8000}
          value={text}
          aria-label={t('settings.help.question')}
          placeholder={t('settings.help.question')}
          onChange={(event) => setText(event.currentTarget.value)}
          onKeyDown={onKeyDown}
        />
        {pending ? (
          <Button onClick={conversation.stop}>{t('settings.help.stop')}</Button>
        ) : (
          <Button type="submit" variant="primary" disabled={!text.trim()}>
            {t('settings.help.send')}
          </Button>
        )}
      </form>
    </>
  )
}
