/*
 * Asks the host for an invitation to one provider, puts the link on the clipboard and tells in a
 * notice until when it holds. A click runs these steps in order, and the dialog closes itself
 * after the last. A failure in one of them leaves the dialog open with the reason in it, so the
 * user can try again or cancel.
 */
import { useState } from 'react'
import { hostBridge } from '../../../host'
import { currentLocale, useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { copyText } from '../../../ui/copyText'
import { Dialog } from '../../../ui/Dialog'
import { notices } from '../../../ui/notices'
import { useDialogExit } from '../../../ui/useDialogExit'
import styles from '../providers.module.css'
import { describeShareFailure } from './describeShareFailure'

interface ShareDialogProps {
  readonly providerId: string
  readonly provider: string
  readonly onClosed: () => void
}

/** Makes a link for one person, who asks by it to be let in. */
export function ShareDialog({ providerId, provider, onClosed }: ShareDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const [problem, setProblem] = useState<string>()
  const [busy, setBusy] = useState(false)
  const copyLink = async () => {
    setBusy(true)
    // The host makes the link before it is copied. If copying fails, the invitation has been made
    // already, and another click asks the host for one again.
    try {
      const { link, expiresAt } = await hostBridge.providerShare.invite(providerId)
      await copyText(link)
      const date = new Intl.DateTimeFormat(currentLocale(), { dateStyle: 'medium' }).format(expiresAt)
      notices.success(t('providerShare.owned.linkCopied', { date }))
      // The parent hears of the end through onClosed, handed to the exit here as it is for the
      // cancel button.
      exit.close(onClosed)
    } catch (failure) {
      setProblem(describeShareFailure(t, failure))
    } finally {
      setBusy(false)
    }
  }
  return (
    <Dialog
      exit={exit}
      title={t('providerShare.owned.shareTitle', { provider })}
      description={t('providerShare.owned.shareText')}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('ui.cancel')}</Button>
          <Button variant="primary" busy={busy} onClick={() => void copyLink()}>
            {t('providerShare.owned.copyLink')}
          </Button>
        </>
      }
    >
      {problem && (
        <p role="alert" className={styles.error}>
          {problem}
        </p>
      )}
    </Dialog>
  )
}
