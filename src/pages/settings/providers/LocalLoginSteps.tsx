import { Copy, ExternalLink } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { LocalLogin } from '../../common/localLogins'
import { useLocalLogins } from '../../common/localLogins'
import { hostBridge } from '../../host'
import { providerCatalog } from '../../stores/providerCatalog'
import { describeFailure, translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { copyText } from '../../ui/copyText'
import { IconButton } from '../../ui/IconButton'
import { notices } from '../../ui/notices'
import type { ConnectProviderProps } from './ConnectProvider'
import { ProviderMark } from './ProviderMark'
import styles from './providers.module.css'
import { SubpageHeader } from './SubpageHeader'

/** A subscription is used through the login of the agent's own program: take what is there, or sign in with the browser. */
export function LocalLoginSteps({ login, onBack, onConnected }: ConnectProviderProps & { readonly login: LocalLogin }) {
  const t = useText()
  const { rows, scan } = useLocalLogins()
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string>()
  const { providerId, cli, command, name, program } = login
  const isFound = rows?.some((row) => row.cli === cli && row.loggedIn) ?? false
  const { isSigningIn, page, signIn, cancel } = useBrowserLogin(providerId)

  const use = async () => {
    setBusy(true)
    setProblem(undefined)
    try {
      await hostBridge.maker.setProviderSuspended(providerId, false)
      await hostBridge.maker.refreshProviderModels(providerId)
      await providerCatalog.refreshCatalogSnapshot()
      const { snapshot } = providerCatalog.getSnapshot()
      const connected = snapshot?.providers.some(({ id, connected }) => id === providerId && connected)
      if (connected) onConnected({ id: providerId, name })
      else setProblem(t('settings.providers.login.refused', { program }))
    } catch (failure) {
      setProblem(describeFailure(failure))
    } finally {
      setBusy(false)
    }
  }
  const start = async () => {
    setProblem(undefined)
    try {
      const result = await signIn()
      await scan()
      if (result.ok) return await use()
      if (result.reason === 'failed') setProblem(t('settings.providers.login.failed', { detail: result.detail ?? '' }))
    } catch (failure) {
      setProblem(describeFailure(failure))
    }
  }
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
        mark={<ProviderMark name={name} />}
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
          <>
            <span role="status" className={styles.note}>
              {t('settings.providers.login.waiting')}
            </span>
            {page && (
              <Button icon={<ExternalLink size={14} />} onClick={() => void openLoginPage(page)}>
                {t('settings.providers.genericOAuth.reopenLoginPage')}
              </Button>
            )}
            <Button onClick={cancel}>{t('ui.cancel')}</Button>
          </>
        ) : (
          <Button variant="primary" busy={busy || !rows} onClick={isFound ? use : start}>
            {t(isFound ? 'settings.providers.login.use' : 'settings.providers.login.signIn')}
          </Button>
        )}
      </footer>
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

async function openLoginPage(address: string): Promise<void> {
  const { success } = await hostBridge.openExternal(address).catch(() => ({ success: false }))
  if (!success) notices.error(translate('settings.providers.wizard.verificationPageOpenFailed'))
}

/** An attempt ends with the view that has begun it. */
function useBrowserLogin(providerId: string) {
  const [isSigningIn, setSigningIn] = useState(false)
  const [page, setPage] = useState<string>()
  useEffect(
    () =>
      hostBridge.maker.onProviderLoginPage((opened) => {
        if (opened.providerId === providerId) setPage(opened.address)
      }),
    [providerId],
  )
  useEffect(() => {
    if (!isSigningIn) return
    return () => void hostBridge.maker.cancelProviderOAuthLogin(providerId)
  }, [isSigningIn, providerId])
  const signIn = async () => {
    setSigningIn(true)
    setPage(undefined)
    try {
      return await hostBridge.maker.providerOAuthLogin(providerId)
    } finally {
      setSigningIn(false)
    }
  }
  return { isSigningIn, page, signIn, cancel: () => void hostBridge.maker.cancelProviderOAuthLogin(providerId) }
}
