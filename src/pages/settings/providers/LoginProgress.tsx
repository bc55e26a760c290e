/*
 * Shows what the user has to do while a login waits for the browser, and lets them cancel it. What
 * appears depends on the page: a code to type brings its own text and a copy button, an address
 * brings buttons to open or copy it. The helpers below the component report their outcome as
 * notices, so the login itself is not touched by a failed copy or a page that didn't open.
 */
import { Copy, ExternalLink } from 'lucide-react'
import { hostBridge } from '../../host'
import { translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { copyText } from '../../ui/copyText'
import { IconButton } from '../../ui/IconButton'
import { notices } from '../../ui/notices'
import styles from './providers.module.css'
import type { ProgramLogin } from './useProgramLogin'

/** A login that waits for the user, who is in the browser now. */
export function LoginProgress({ page, cancel }: Pick<ProgramLogin, 'page' | 'cancel'>) {
  const t = useText()
  // Before the page is known both are undefined, and only the waiting text and the cancel button
  // show.
  const { address, userCode } = page ?? {}
  return (
    <>
      <span role="status" className={styles.note}>
        {t(userCode ? 'settings.providers.login.enterCode' : 'settings.providers.login.waiting')}
      </span>
      {userCode && (
        <span className={styles.userCode}>
          <code data-selectable>{userCode}</code>
          <IconButton
            label={t('settings.providers.login.copyCode')}
            icon={<Copy size={14} />}
            onClick={() => void copy(userCode, 'codeCopied')}
          />
        </span>
      )}
      {address && (
        <>
          <Button icon={<ExternalLink size={14} />} onClick={() => void openLoginPage(address)}>
            {t(userCode ? 'settings.providers.login.openPage' : 'settings.providers.genericOAuth.reopenLoginPage')}
          </Button>
          {/* Not every system has a browser that it can open. */}
          <IconButton
            label={t('settings.providers.login.copyAddress')}
            icon={<Copy size={14} />}
            onClick={() => void copy(address, 'addressCopied')}
          />
        </>
      )}
      <Button onClick={cancel}>{t('ui.cancel')}</Button>
    </>
  )
}

/**
 * The second argument is the last part of the text's key: 'codeCopied' reads
 * settings.providers.login.codeCopied. A failed copy gives the same notice for both.
 */
const copy = (text: string, said: 'codeCopied' | 'addressCopied') =>
  copyText(text).then(
    () => notices.success(translate(`settings.providers.login.${said}`)),
    () => notices.error(translate('chat.copyFailed')),
  )

async function openLoginPage(address: string): Promise<void> {
  // A rejected call is turned into success: false, so it ends in the same notice as a page the
  // host couldn't open. The button doesn't wait for this promise, so a rejection would otherwise
  // go unhandled.
  const { success } = await hostBridge.openExternal(address).catch(() => ({ success: false }))
  if (!success) notices.error(translate('settings.providers.wizard.verificationPageOpenFailed'))
}
