/*
 * Connects a subscription through the login that the agent's own program keeps on this computer.
 * If the scan finds such a login, one button takes it; otherwise the user signs in with the
 * browser, after which the logins are scanned again and the new one is taken by the same function.
 * Both ways end in onConnected or in the one problem text, which belongs to useProgramLogin. The
 * command for the terminal is offered only while no login is found.
 */
import { Copy } from 'lucide-react'
import { useState } from 'react'
import type { LocalLogin } from '../../common/localLogins'
import { useLocalLogins } from '../../common/localLogins'
import { addressesOf } from '../../common/ProviderLogo'
import { takeFoundLogin } from '../../common/takeFoundLogin'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { copyText } from '../../ui/copyText'
import { IconButton } from '../../ui/IconButton'
import { notices } from '../../ui/notices'
import type { ConnectProviderProps } from './ConnectProvider'
import { LoginActions } from './LoginActions'
import { ProviderMark } from './ProviderMark'
import styles from './providers.module.css'
import { SubpageHeader } from './SubpageHeader'
import { useProgramLogin } from './useProgramLogin'

/** A subscription is used through the login of the agent's own program: take what is there, or sign in with the browser. */
export function LocalLoginSteps(props: ConnectProviderProps & { readonly login: LocalLogin }) {
  const { login, providers, onBack, onConnected } = props
  const t = useText()
  const { rows, scan } = useLocalLogins()
  // Covers only the taking of a login. Signing in has its own flag, signIn.isSigningIn, and that
  // one decides which buttons show.
  const [busy, setBusy] = useState(false)
  const { providerId, cli, command, name, program, hasCode } = login
  // Can be undefined when the list has no such provider; the mark is then drawn from the name
  // alone.
  const provider = providers.find(({ id }) => id === providerId)
  // Until the first scan has answered, rows is undefined and this is false. The sign-in button is
  // kept busy for that time, so nobody starts a login that may turn out to be there already.
  const isFound = rows?.some((row) => row.cli === cli && row.loggedIn) ?? false
  // Runs once the browser login is done. The scan is awaited first, so the list is asked for the
  // new login before it is taken; if the scan throws, use isn't reached.
  const signIn = useProgramLogin(providerId, async () => {
    await scan()
    await use()
  })
  const { problem, setProblem } = signIn

  // Declared as a function, so the callback above can name it before this line. A false answer
  // from takeFoundLogin means the login was not accepted and gets its own text, while a thrown
  // failure is described as it is. Either way the page stays and the user can try again.
  async function use() {
    setBusy(true)
    setProblem(undefined)
    try {
      if (await takeFoundLogin(providerId)) onConnected({ id: providerId, name })
      else setProblem(t('settings.providers.login.refused', { program }))
    } catch (failure) {
      setProblem(describeFailure(failure))
    } finally {
      setBusy(false)
    }
  }
  // The second handler answers only for a failed copy, not for an error in the success notice.
  const copy = () =>
    copyText(command).then(
      () => notices.success(t('settings.providers.login.copied')),
      () => notices.error(t('chat.copyFailed')),
    )

  return (
    <div className={styles.form}>
      <SubpageHeader
        title={name}
        text={t(isFound ? 'settings.providers.login.found' : 'settings.providers.login.text', { program })}
        mark={<ProviderMark name={name} addresses={provider && addressesOf(provider)} />}
        backLabel={t('settings.providers.connect.back')}
        onBack={onBack}
      />
      {problem && (
        <p role="alert" className={styles.error}>
          {problem}
        </p>
      )}
      {isFound && !signIn.isSigningIn ? (
        <footer className={styles.actions}>
          <Button variant="primary" busy={busy} onClick={() => void use()}>
            {t('settings.providers.login.use')}
          </Button>
        </footer>
      ) : (
        <LoginActions login={signIn} hasCode={hasCode} busy={busy || !rows} />
      )}
      {!isFound && (
        <details className={styles.details}>
          <summary>{t('settings.providers.login.terminal')}</summary>
          <div className={styles.command}>
            <code data-selectable>{command}</code>
            <IconButton label={t('settings.providers.login.copy')} icon={<Copy size={14} />} onClick={copy} />
          </div>
        </details>
      )}
    </div>
  )
}
