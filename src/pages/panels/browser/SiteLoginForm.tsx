/*
 * Asks for the name and password that a site wants and reports the outcome through onAnswer.
 * Submitting hands over both typed values, while the cancel button and Escape hand over null. What
 * is typed stays in the form's own state until then, and isWrong only picks the wording of the
 * explanation.
 */
import type { SiteLogin, TypedLogin } from '@marnu/maker-shared/webBrowserView'
import { type FormEvent, type KeyboardEvent, useState } from 'react'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import styles from './Browser.module.css'

interface SiteLoginFormProps {
  readonly login: SiteLogin
  readonly onAnswer: (typed: TypedLogin | null) => void
}

/** Who opens the page, for a site that shows it to nobody else. */
export function SiteLoginForm({ login: { site, isWrong }, onAnswer }: SiteLoginFormProps) {
  const t = useText()
  const [name, setName] = useState('')
  const [password, setPassword] = useState('')
  // Without preventDefault the browser would submit the form itself and load a new document.
  // Nothing is checked or trimmed here, so fields left empty go out as empty strings, which is
  // still an answer and not the null of a cancel.
  const submit = (event: FormEvent) => {
    event.preventDefault()
    onAnswer({ name, password })
  }
  // Keys typed here stop at the form, so key handlers on the elements around it do not take them
  // as shortcuts. Escape during a composition belongs to the input method and must not cancel the
  // login.
  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation()
    if (event.key === 'Escape' && !event.nativeEvent.isComposing) onAnswer(null)
  }
  return (
    <form
      role="alertdialog"
      aria-label={t('rightSidebar.browser.login.title')}
      aria-describedby="site-login-text"
      className={styles.dialog}
      autoComplete="off"
      onSubmit={submit}
      onKeyDown={onKeyDown}
    >
      <strong>{t('rightSidebar.browser.login.title')}</strong>
      <p id="site-login-text">{t(`rightSidebar.browser.login.${isWrong ? 'wrong' : 'text'}`, { site })}</p>
      <label className={styles.change}>
        {t('rightSidebar.browser.login.name')}
        <input
          className={styles.address}
          value={name}
          spellCheck={false}
          autoCapitalize="off"
          // biome-ignore lint/a11y/noAutofocus: the page waits for this answer
          autoFocus
          onChange={({ target }) => setName(target.value)}
        />
      </label>
      <label className={styles.change}>
        {t('rightSidebar.browser.login.password')}
        <input
          type="password"
          className={styles.address}
          autoComplete="off"
          value={password}
          onChange={({ target }) => setPassword(target.value)}
        />
      </label>
      <div className={styles.answers}>
        <Button onClick={() => onAnswer(null)}>{t('ui.cancel')}</Button>
        <Button type="submit" variant="primary">
          {t('rightSidebar.browser.login.title')}
        </Button>
      </div>
    </form>
  )
}
