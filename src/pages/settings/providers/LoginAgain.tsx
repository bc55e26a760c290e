import type { LoginMode } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import { LoginProgress } from './LoginProgress'
import styles from './providers.module.css'
import { useProgramLogin } from './useProgramLogin'

interface LoginAgainProps {
  readonly providerId: string
  /** Who keeps the login. */
  readonly program: string
  readonly hasCode?: boolean
}

/** The login has ended, or its service takes it no more. Conversations go on with the next one. */
export function LoginAgain({ providerId, program, hasCode = false }: LoginAgainProps) {
  const t = useText()
  const { isSigningIn, page, signIn, cancel } = useProgramLogin(providerId)
  const [problem, setProblem] = useState<string>()
  const start = async (mode?: LoginMode) => {
    setProblem(undefined)
    try {
      const result = await signIn(mode)
      if (result.ok) notices.success(t('settings.providers.login.renewed', { program }))
      else if (result.reason === 'failed') {
        setProblem(t('settings.providers.login.failed', { detail: result.detail ?? '' }))
      }
    } catch (failure) {
      setProblem(describeFailure(failure))
    }
  }
  return (
    <section className={styles.loginAgain} aria-label={t('settings.providers.login.signIn')}>
      <p role={problem ? 'alert' : undefined} className={problem ? styles.error : undefined}>
        {problem ?? t('settings.providers.login.ended', { program })}
      </p>
      <footer className={styles.actions}>
        {isSigningIn ? (
          <LoginProgress page={page} cancel={cancel} />
        ) : (
          <>
            {hasCode && (
              <Button variant="quiet" onClick={() => void start('code')}>
                {t('settings.providers.login.withCode')}
              </Button>
            )}
            <Button variant="primary" onClick={() => void start()}>
              {t('settings.providers.login.signIn')}
            </Button>
          </>
        )}
      </footer>
    </section>
  )
}
