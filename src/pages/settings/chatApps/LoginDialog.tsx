/*
 * Leads the user through a login that the host runs. Opening the dialog begins it and unmounting
 * cancels it; in between, the `login` part of the bot decides whether a code to scan, a form for a
 * typed code or a button to try again is shown. Answers go up through `onChange` and come back as
 * a new `bot`, and the dialog closes itself once that bot is connected.
 */
import type { ImBot } from '@marnu/maker-shared/im'
import { useEffect, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { TextField } from '../../ui/Field'
import { useDialogExit } from '../../ui/useDialogExit'
import { QrCode } from '../billing/QrCode'
import styles from './chatApps.module.css'

interface LoginDialogProps {
  readonly bot: ImBot
  readonly onChange: (bot: ImBot) => void
  readonly onClose: () => void
  /** Where the platform lets the user bring an app of his own. */
  readonly onOwnApp?: (() => void) | undefined
}

/** The user scans a code with the phone, or goes on in the browser. */
export function LoginDialog({ bot, onChange, onClose, onOwnApp }: LoginDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  // Without a `login` the status line falls back to the "beginning" text and no code is drawn.
  const { channel, login } = bot
  const [code, setCode] = useState('')
  // Used both on opening and by the button for another try.
  const begin = () => tellFailure(async () => onChange(await hostBridge.im.beginLogin(channel)))
  // biome-ignore lint/correctness/useExhaustiveDependencies: begun once, when the dialog opens.
  useEffect(() => {
    // Runs for the channel the dialog opened with. A later change of `channel` would start no new
    // login, so another bot needs a dialog of its own.
    void begin()
    // Runs on every unmount, also after a login that succeeded, so a rejected cancel is expected
    // and is dropped.
    return () => void hostBridge.im.cancelLogin(channel).catch(() => {}) // it is over already
  }, [])
  const isConnected = bot.status.kind === 'connected'
  // biome-ignore lint/correctness/useExhaustiveDependencies: closed once.
  useEffect(() => {
    // Reacts to the status and not to an answer of its own, so the dialog closes whichever update
    // brings the connection. A bot that is connected at the start closes it straight away.
    if (isConnected) exit.close(onClose)
  }, [isConnected])
  // Both end states take the code away, since it belongs to an attempt that has ended, and bring
  // the button that begins another.
  const isOver = login?.state === 'expired' || login?.state === 'failed'
  return (
    <Dialog
      exit={exit}
      title={t('im.settings.setUpTitle', { name: t(`im.names.${channel}`) })}
      description={t(`im.settings.steps.${channel}`)}
      onDismissed={onClose}
      actions={<Button onClick={() => exit.close(onClose)}>{t('im.settings.cancel')}</Button>}
    >
      <div className={styles.login}>
        {login?.address && !isOver && (
          <>
            <QrCode value={login.address} label={t('im.settings.qrCode')} />
            <Button onClick={() => void hostBridge.openExternal(login.address ?? '')}>
              {t('im.settings.openInBrowser')}
            </Button>
          </>
        )}
        <p role="status">{t(`im.settings.login.${login?.state ?? 'beginning'}`)}</p>
        {login?.reason && <p role="alert">{login.reason}</p>}
        {isOver && <Button onClick={() => void begin()}>{t('im.settings.again')}</Button>}
        {onOwnApp && (
          <Button variant="quiet" onClick={onOwnApp}>
            {t('im.settings.useOwnApp')}
          </Button>
        )}
        {login?.state === 'needs-code' && (
          <form
            onSubmit={(event) => {
              // Without this the browser would submit the form itself and load a page.
              event.preventDefault()
              // The code is sent as typed. The bot that comes back decides what follows: the form
              // stays for as long as its login state is `needs-code`.
              void tellFailure(async () => onChange(await hostBridge.im.answerLogin(channel, code)))
            }}
          >
            <TextField label={t('im.settings.loginCode')} value={code} onValueChange={setCode} />
            <Button type="submit" variant="primary">
              {t('im.settings.connect')}
            </Button>
          </form>
        )}
      </div>
    </Dialog>
  )
}
