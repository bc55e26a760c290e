import { useState } from 'react'
import { providerCatalog } from '../../stores/providerCatalog'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import type { ConnectProviderProps } from './ConnectProvider'
import { LoginProgress } from './LoginProgress'
import { ProviderMark } from './ProviderMark'
import styles from './providers.module.css'
import { SubpageHeader } from './SubpageHeader'
import { useProgramLogin } from './useProgramLogin'

interface ServiceLoginProps extends ConnectProviderProps {
  readonly name: string
  readonly addresses: readonly (string | undefined)[]
  /** Present where a typed key does as well. */
  readonly onUseKey?: (() => void) | undefined
}

/** Connects a service by a login that the app keeps itself. */
export function ServiceLogin({ choice, name, addresses, onUseKey, onBack, onConnected }: ServiceLoginProps) {
  const t = useText()
  const [problem, setProblem] = useState<string>()
  const { isSigningIn, page, signIn, cancel } = useProgramLogin(choice)
  const start = async () => {
    setProblem(undefined)
    try {
      const result = await signIn()
      if (result.ok) {
        await providerCatalog.refreshCatalogSnapshot()
        onConnected({ id: choice, name })
      } else if (result.reason === 'failed') {
        setProblem(t('settings.providers.login.failed', { detail: result.detail ?? '' }))
      }
    } catch (failure) {
      setProblem(describeFailure(failure))
    }
  }
  return (
    <div className={styles.form}>
      <SubpageHeader
        title={name}
        text={t('settings.providers.login.serviceText')}
        mark={<ProviderMark name={name} addresses={addresses} />}
        backLabel={t('settings.providers.connect.back')}
        onBack={onBack}
      />
      {problem && (
        <p role="alert" className={styles.error}>
          {problem}
        </p>
      )}
      <footer className={styles.actions}>
        {isSigningIn ? (
          <LoginProgress page={page} cancel={cancel} />
        ) : (
          <>
            {onUseKey && (
              <Button variant="quiet" onClick={onUseKey}>
                {t('settings.providers.login.useKey')}
              </Button>
            )}
            <Button variant="primary" onClick={() => void start()}>
              {t('settings.providers.login.signIn')}
            </Button>
          </>
        )}
      </footer>
    </div>
  )
}
