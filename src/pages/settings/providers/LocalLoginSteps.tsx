import { Copy } from 'lucide-react'
import { useState } from 'react'
import { hostBridge } from '../../host'
import { providerCatalog } from '../../stores/providerCatalog'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { IconButton } from '../../ui/IconButton'
import { notices } from '../../ui/notices'
import type { ConnectProviderProps } from './ConnectProvider'
import type { LocalLogin } from './choices'
import { ProviderMark } from './ProviderMark'
import styles from './providers.module.css'
import { SubpageHeader } from './SubpageHeader'
import { useLocalLogins } from './useLocalFinds'

/** A subscription is used through the login of the agent's own command line: use what is there, or say how to sign in. */
export function LocalLoginSteps({ login, onBack, onConnected }: ConnectProviderProps & { readonly login: LocalLogin }) {
  const t = useText()
  const { rows, scan } = useLocalLogins()
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState<{ readonly text: string; readonly whenFound: boolean }>()
  const { providerId, cli, command, name, program } = login
  const isFound = rows?.some((row) => row.cli === cli && row.loggedIn) ?? false
  const say = (text: string) => setProblem({ text, whenFound: isFound })

  const use = async () => {
    setBusy(true)
    setProblem(undefined)
    try {
      await hostBridge.maker.setProviderSuspended(providerId, false)
      await hostBridge.maker.refreshProviderModels(providerId)
      await providerCatalog.refreshCatalogSnapshot()
      const { snapshot } = providerCatalog.getSnapshot()
      const connected = snapshot?.providers.some(({ id, connected }) => id === providerId && connected)
      if (connected) onConnected(providerId)
      else say(t('settings.providers.login.refused', { program }))
    } catch (failure) {
      say(describeFailure(failure))
    } finally {
      setBusy(false)
    }
  }
  const checkAgain = async () => {
    setBusy(true)
    setProblem(undefined)
    await scan()
    setBusy(false)
    say(t('settings.providers.login.stillMissing', { program }))
  }
  const copy = () =>
    hostBridge.copyText({ text: command }).then(
      () => notices.success(t('settings.providers.login.copied')),
      (failure: unknown) => notices.error(describeFailure(failure)),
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
      {!isFound && (
        <div className={styles.command}>
          <code data-selectable>{command}</code>
          <IconButton label={t('settings.providers.login.copy')} icon={<Copy size={14} />} onClick={copy} />
        </div>
      )}
      {problem?.whenFound === isFound && (
        <p role="alert" className={styles.error}>
          {problem.text}
        </p>
      )}
      <footer className={styles.actions}>
        <Button variant="primary" busy={busy || !rows} onClick={isFound ? use : checkAgain}>
          {t(isFound ? 'settings.providers.login.use' : 'settings.providers.login.check')}
        </Button>
      </footer>
    </div>
  )
}
