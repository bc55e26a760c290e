/*
 * Offers to renew a login that has ended, in the place where the provider is shown. There are two
 * ways: a new sign-in through useProgramLogin, or taking a login that the program already has but
 * that isn't shared here yet. Both end in the same notice of success, and a problem from either
 * replaces the text that says the login has ended.
 */
import { useState } from 'react'
import { useLocalLogins } from '../../common/localLogins'
import { takeFoundLogin } from '../../common/takeFoundLogin'
import { tellFailure } from '../../common/tellFailure'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import { LoginActions } from './LoginActions'
import styles from './providers.module.css'
import { useProgramLogin } from './useProgramLogin'

interface LoginAgainProps {
  readonly providerId: string
  /** Who keeps the login. */
  readonly program: string
  /**
   * Adds the button that begins the login with a code instead of a page opened here.
   */
  readonly hasCode?: boolean
}

/** The login has ended, or its service takes it no more. Conversations go on with the next one. */
export function LoginAgain({ providerId, program, hasCode = false }: LoginAgainProps) {
  const t = useText()
  const tellRenewed = () => notices.success(t('settings.providers.login.renewed', { program }))
  const login = useProgramLogin(providerId, tellRenewed)
  // While rows is still undefined, the button for taking a login is left out; signing in is
  // possible all the same.
  const { rows } = useLocalLogins()
  const { problem, setProblem } = login
  const [isTaking, setTaking] = useState(false)
  // Signed out here, and in again in a terminal.
  const isFound = rows?.some((row) => row.providerId === providerId && row.loggedIn && !row.sharedWithMarnu)
  // Takes the login as it stands, without opening the browser. A false answer is set as the
  // problem of the shared login state, so it shows in the same paragraph as a failed sign-in.
  const use = async () => {
    setTaking(true)
    await tellFailure(async () => {
      if (await takeFoundLogin(providerId)) tellRenewed()
      else setProblem(t('settings.providers.login.refused', { program }))
    })
    setTaking(false)
  }
  return (
    <section className={styles.loginAgain} aria-label={t('settings.providers.login.signIn')}>
      <p role={problem ? 'alert' : undefined} className={problem ? styles.error : undefined}>
        {problem ?? t('settings.providers.login.ended', { program })}
      </p>
      <LoginActions login={login} hasCode={hasCode}>
        {isFound && (
          <Button busy={isTaking} onClick={() => void use()}>
            {t('settings.providers.login.use')}
          </Button>
        )}
      </LoginActions>
    </section>
  )
}
