/*
 * Shows whether GitHub is connected and offers two ways to connect when it is not: the browser
 * login and a token typed in by hand. The connection state lives in GithubSettings; ask fetches a
 * new one from the host and accept stores it. BrowserLogin only reports that it is done, so the
 * connection is asked for again, while TokenForm already holds the new connection and hands it
 * straight to accept. Both ways disappear once the status is connected.
 */
import type { GithubConnection } from '@marnu/maker-shared/channels'
import { type FormEvent, useEffect, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { pullRequests } from '../../stores/pullRequests'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Field, TextInput } from '../../ui/Field'
import { notices } from '../../ui/notices'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { BrowserLogin } from './BrowserLogin'
import styles from './github.module.css'

const TOKEN_PAGE = 'https://github.com/settings/personal-access-tokens/new'

/** The user's login with GitHub, for the state of pull requests. */
export function GithubSettings() {
  const t = useText()
  const [connection, setConnection] = useState<GithubConnection>()
  // Starts as true because the first question is asked by an effect after the first render; the
  // button is busy from the beginning.
  const [isBusy, setBusy] = useState(true)
  // The stored pull requests were read under the former login, so they are read again with each
  // connection that is accepted.
  const accept = (found: GithubConnection) => {
    setConnection(found)
    pullRequests.readAnew()
  }
  // Relies on tellFailure to resolve even when the question fails. If it rejected, setBusy(false)
  // would be skipped and the button would stay busy. After a failure the connection shown before
  // remains.
  const ask = async (question: () => Promise<GithubConnection>) => {
    setBusy(true)
    await tellFailure(async () => {
      accept(await question())
    })
    setBusy(false)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked once, when the page opens.
  useEffect(() => void ask(hostBridge.github.connection), [])
  const removeToken = () =>
    ask(async () => {
      // The notice comes only after the host has answered; a failed removal throws past it. The
      // answer is the connection that is left, which ask then accepts.
      const found = await hostBridge.github.removeToken()
      notices.info(t('github.tokenRemoved'))
      return found
    })
  const status = connection?.status
  // Not each variant of the connection has a source, hence the check with "in". Null hides both
  // the source hint and the button that removes the token.
  const source = connection && 'source' in connection ? connection.source : null
  const isConnected = connection?.status === 'connected'
  return (
    <>
      <SettingGroup title={t('github.account')} hint={t('github.accountHint')}>
        <SettingRow
          label={
            <span role="status">
              {connection?.status === 'connected'
                ? t('github.connected', { login: connection.login })
                : t(status ? 'github.missing' : 'github.checking')}
            </span>
          }
          hint={status === 'missing' ? t('github.missingHint') : isConnected && source && t(`github.source.${source}`)}
          {...(status && status !== 'missing' && status !== 'connected' && { error: t(`github.problem.${status}`) })}
        >
          {() => (
            <>
              {source === 'token' && <Button onClick={() => void removeToken()}>{t('github.removeToken')}</Button>}
              <Button busy={isBusy} onClick={() => void ask(hostBridge.github.connection)}>
                {t('github.checkAgain')}
              </Button>
            </>
          )}
        </SettingRow>
        {status && !isConnected && <BrowserLogin onDone={() => void ask(hostBridge.github.connection)} />}
      </SettingGroup>
      {status && !isConnected && <TokenForm onConnected={accept} />}
    </>
  )
}

function TokenForm({ onConnected }: { readonly onConnected: (connection: GithubConnection) => void }) {
  const t = useText()
  const [token, setToken] = useState('')
  const [error, setError] = useState<string>()
  const [isBusy, setBusy] = useState(false)
  const connect = async (event: FormEvent) => {
    event.preventDefault()
    // Enter submits the form too, so a blank token and a second submit during a running one are
    // stopped here.
    if (!token.trim() || isBusy) return
    setBusy(true)
    setError(undefined)
    try {
      const found = await hostBridge.github.saveToken(token)
      // Leaves without setBusy(false): the parent stores the connection, and with the status
      // connected it no longer renders this form.
      if (found.status === 'connected') return onConnected(found)
      // Right after a token was entered, both "auth" and "missing" are told as a wrong token.
      // Other statuses have a text of their own.
      const isUnknown = found.status === 'auth' || found.status === 'missing'
      setError(t(isUnknown ? 'github.wrongToken' : `github.problem.${found.status}`))
    } catch (failure) {
      setError(describeFailure(failure))
    }
    setBusy(false)
  }
  return (
    <form onSubmit={connect}>
      <Field label={t('github.token')} hint={t('github.tokenHint')} error={error}>
        {(attributes) => (
          <div className={styles.token}>
            <TextInput
              {...attributes}
              type="password"
              className={styles.field}
              value={token}
              onValueChange={setToken}
            />
            <Button onClick={() => void hostBridge.openExternal(TOKEN_PAGE)}>{t('github.makeToken')}</Button>
            <Button type="submit" variant="primary" busy={isBusy}>
              {t('github.connect')}
            </Button>
          </div>
        )}
      </Field>
    </form>
  )
}
