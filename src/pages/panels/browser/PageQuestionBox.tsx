/*
 * Puts one question of a page into a modal-like form and reports the outcome once through
 * `onAnswer`: accepted or not, and for a prompt the typed text. Kinds listed in `OWN_TEXTS` get
 * the app's words and button labels, others show the page's message.
 */
import { type FormEvent, useEffect, useId, useRef, useState } from 'react'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import styles from './Browser.module.css'
import type { PageQuestion } from './pageConnection'

interface PageQuestionBoxProps {
  readonly question: PageQuestion
  readonly onAnswer: (accept: boolean, text?: string) => void
}

/** What the page doesn't say itself. */
const OWN_TEXTS = {
  beforeunload: { text: 'rightSidebar.browser.leave', yes: 'rightSidebar.browser.ok', no: 'ui.cancel' },
  scripted: {
    text: 'rightSidebar.browser.scripted',
    yes: 'rightSidebar.browser.reload',
    no: 'rightSidebar.browser.typeAnyway',
  },
} as const

/** What the page says or asks in a box of its own. It stands still until then. */
export function PageQuestionBox({ question, onAnswer }: PageQuestionBoxProps) {
  const t = useText()
  const { type, message, defaultValue = '' } = question
  // The default is read on mount alone, so another question needs a new instance to start with its
  // own text.
  const [text, setText] = useState(defaultValue)
  const id = useId()
  const form = useRef<HTMLFormElement>(null)
  const isPrompt = type === 'prompt'
  // Asks for own keys, as a plain lookup would also find inherited names such as `toString`.
  const own = Object.hasOwn(OWN_TEXTS, type) ? OWN_TEXTS[type as keyof typeof OWN_TEXTS] : undefined
  // The input stands before the buttons, so a prompt focuses its field. Without one, the last
  // button gets the focus, which is the one that accepts.
  useEffect(() => form.current?.querySelector<HTMLElement>('input, button:last-child')?.focus(), [])
  const submit = (event: FormEvent) => {
    event.preventDefault()
    // An empty string is a valid answer to a prompt, whereas `undefined` says that no text was
    // asked for.
    onAnswer(true, isPrompt ? text : undefined)
  }
  return (
    <div className={styles.questionGround}>
      <form
        ref={form}
        className={styles.question}
        role="alertdialog"
        aria-label={t('rightSidebar.browser.asks')}
        aria-describedby={id}
        onSubmit={submit}
        onKeyDown={(event) => event.key === 'Escape' && onAnswer(false)}
      >
        <p id={id} className={styles.questionText}>
          {own ? t(own.text) : message}
        </p>
        {isPrompt && (
          <input
            className={styles.address}
            aria-labelledby={id}
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
        )}
        <footer className={styles.questionButtons}>
          {type !== 'alert' && <Button onClick={() => onAnswer(false)}>{t(own?.no ?? 'ui.cancel')}</Button>}
          <Button type="submit" variant="primary">
            {t(own?.yes ?? 'rightSidebar.browser.ok')}
          </Button>
        </footer>
      </form>
    </div>
  )
}
