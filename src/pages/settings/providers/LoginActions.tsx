import type { ReactNode } from 'react'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { LoginProgress } from './LoginProgress'
import styles from './providers.module.css'
import type { ProgramLogin } from './useProgramLogin'

interface LoginActionsProps {
  readonly login: ProgramLogin
  /** The user can also type a code on a page that is open elsewhere. */
  readonly hasCode?: boolean
  readonly busy?: boolean
  /** Other ways than signing in. */
  readonly children?: ReactNode
}

/** Begins a login, and shows how far it is. */
export function LoginActions({ login, hasCode = false, busy = false, children }: LoginActionsProps) {
  const t = useText()
  return (
    <footer className={styles.actions}>
      {login.isSigningIn ? (
        <LoginProgress page={login.page} cancel={login.cancel} />
      ) : (
        <>
          {children}
          {hasCode && (
            <Button variant="quiet" onClick={() => void login.start('code')}>
              {t('settings.providers.login.withCode')}
            </Button>
          )}
          <Button variant="primary" busy={busy} onClick={() => void login.start()}>
            {t('settings.providers.login.signIn')}
          </Button>
        </>
      )}
    </footer>
  )
}
