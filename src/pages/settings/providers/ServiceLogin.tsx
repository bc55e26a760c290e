/*
 * Connects a service through a login started by useProgramLogin, and tells the parent once it is
 * done. The hook's state drives the page: its problem is shown as an alert, and LoginActions gets
 * the same object to run the login. The way to a typed key appears only if the parent passes one.
 */
import { providerCatalog } from '../../stores/providerCatalog'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import type { ConnectProviderProps } from './ConnectProvider'
import { LoginActions } from './LoginActions'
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
export function ServiceLogin(props: ServiceLoginProps) {
  const { choice, providers, name, addresses, onUseKey, onBack, onConnected } = props
  const t = useText()
  // The order matters: the catalog catches up before onConnected runs, because the parent then
  // opens the provider by this id and looks it up in the catalog snapshot. Reported earlier, the
  // id might not be found there yet.
  const login = useProgramLogin(choice, async () => {
    await providerCatalog.catchUp()
    onConnected({ id: choice, name })
  })
  return (
    <div className={styles.form}>
      <SubpageHeader
        title={name}
        text={t('settings.providers.login.serviceText')}
        mark={<ProviderMark name={name} addresses={addresses} />}
        backLabel={t('settings.providers.connect.back')}
        onBack={onBack}
      />
      {login.problem && (
        <p role="alert" className={styles.error}>
          {login.problem}
        </p>
      )}
      <LoginActions login={login} hasCode={providers.find(({ id }) => id === choice)?.hasCodeLogin ?? false}>
        {onUseKey && (
          <Button variant="quiet" onClick={onUseKey}>
            {t('settings.providers.login.useKey')}
          </Button>
        )}
      </LoginActions>
    </div>
  )
}
