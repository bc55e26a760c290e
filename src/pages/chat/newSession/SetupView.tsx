/*
 * Shows what is needed before a first session: logins found on this computer, the way to the
 * providers, signing in, and language and theme. SetupView draws its rows from the found logins,
 * the provider catalog and the account, and offers one main way on. LoginRow takes over a single
 * login and falls back to the provider settings when that doesn't work.
 */
import { useEffect, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import { LOCAL_LOGINS, type LocalLogin, useLocalLogins } from '../../common/localLogins'
import { SIGN_IN_PATH } from '../../common/places'
import { LanguageSelect, ThemeControl } from '../../common/preferenceControls'
import { settingsPath } from '../../common/settingsPath'
import { takeFoundLogin } from '../../common/takeFoundLogin'
import { PaneMain } from '../../frame'
import { account } from '../../stores/account'
import { appSession } from '../../stores/appSession'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { useStore } from '../../ui/useStore'
import styles from './SetupView.module.css'

/** The first view of a new user: a model is what an agent can't do without. */
export function SetupView() {
  const t = useText()
  const navigate = useNavigate()
  const { rows } = useLocalLogins()
  const { snapshot } = useProviderCatalog()
  // Suspended providers don't count. Until the catalog is there the answer is false, so the view
  // begins with the texts for someone without a provider.
  const isConnected = snapshot?.providers.some(({ connected, suspended }) => connected && !suspended) ?? false
  const hasCloud = useStore(account, ({ isOffered }) => isOffered)
  // Signing in is offered only where there is an account service and nobody is signed in yet.
  const canSignIn = !useStore(appSession, ({ isAuthenticated }) => isAuthenticated) && hasCloud
  // Keeps the order of LOCAL_LOGINS, whatever the order of the rows, and the first one found gets
  // the primary button. It is empty both before the rows are read and when no login was found; the
  // button for adding a provider therefore also checks rows before it becomes primary.
  const logins = LOCAL_LOGINS.filter(({ cli }) => rows?.some((row) => row.cli === cli && row.loggedIn))

  // The way on is one key away.
  const column = useRef<HTMLDivElement>(null)
  // Waits for the logins, because their rows come in above the others. Focusing earlier would land
  // on a button that is no longer the first.
  const isReady = rows !== undefined
  useEffect(() => {
    // The body is the active element while nothing has the focus, so a control that the user has
    // already reached keeps it.
    if (isReady && document.activeElement === document.body) column.current?.querySelector('button')?.focus()
  }, [isReady])

  // The query is appended as it is, so a caller brings its own "&".
  const openProviders = (query = '') => void navigate(`${settingsPath('providers')}${query}`)
  return (
    <PaneMain className={styles.view}>
      <div ref={column} className={styles.column}>
        <header>
          <h1 className={styles.title}>{t('start.title')}</h1>
          <p className={styles.text}>{t(isConnected ? 'newSession.setup.noModels' : 'newSession.setup.text')}</p>
        </header>
        <SettingGroup>
          {!isConnected &&
            logins.map((login, index) => <LoginRow key={login.providerId} login={login} isFirst={index === 0} />)}
          <SettingRow
            label={t(isConnected ? 'newSession.setup.models' : 'newSession.setup.provider')}
            hint={isConnected ? undefined : t('newSession.setup.providerHint')}
          >
            {() => (
              <Button
                variant={isConnected || (rows && !logins.length) ? 'primary' : 'secondary'}
                onClick={() => openProviders(isConnected ? '' : '&connect=')}
              >
                {t(isConnected ? 'newSession.setup.openModels' : 'newSession.setup.add')}
              </Button>
            )}
          </SettingRow>
          {canSignIn && (
            <SettingRow label={t('newSession.setup.account')} hint={t('newSession.setup.accountHint')}>
              {() => <Button onClick={() => void navigate(SIGN_IN_PATH)}>{t('account.signIn')}</Button>}
            </SettingRow>
          )}
        </SettingGroup>
        <SettingGroup>
          <SettingRow label={t('settings.general.language')}>
            {(label) => <LanguageSelect labelledBy={label} />}
          </SettingRow>
          <SettingRow label={t('settings.general.theme')}>{(label) => <ThemeControl labelledBy={label} />}</SettingRow>
        </SettingGroup>
      </div>
    </PaneMain>
  )
}

/** A login that an agent's own command line keeps needs no more than a word. */
function LoginRow({ login, isFirst }: { readonly login: LocalLogin; readonly isFirst: boolean }) {
  const t = useText()
  const navigate = useNavigate()
  const [busy, setBusy] = useState(false)
  const { providerId, name, program } = login

  // There are three ends: a login that holds needs nothing more here, one that doesn't leads to
  // its provider in the settings, and an error becomes a notice. The button is freed in each case,
  // as that happens in finally.
  const use = async () => {
    setBusy(true)
    try {
      // The settings say what to do about a login that doesn't hold.
      if (!(await takeFoundLogin(providerId))) void navigate(`${settingsPath('providers')}&connect=${providerId}`)
    } catch (failure) {
      notices.error(describeFailure(failure))
    } finally {
      setBusy(false)
    }
  }
  return (
    <SettingRow label={name} hint={t('newSession.setup.loginHint', { program })}>
      {() => (
        <Button variant={isFirst ? 'primary' : 'secondary'} busy={busy} onClick={() => void use()}>
          {t('newSession.setup.useLogin')}
        </Button>
      )}
    </SettingRow>
  )
}
