/*
 * Asks for confirmation, has the host request a deletion challenge, and keeps the answer to tell
 * where it was sent and until when it holds. The answer lives only in this component's state, so
 * after a new mount the hint depends on `isAskedFor` again.
 */
import type { AccountDeletionChallenge } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { currentLocale, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { SettingRow } from '../../ui/SettingRow'

/** Asks the service to delete the account. What it sends to the user decides; nothing here is removed. */
export function DeletionRow({ isAskedFor }: { readonly isAskedFor: boolean }) {
  const t = useText()
  const [sent, setSent] = useState<AccountDeletionChallenge>()
  const [isBusy, setBusy] = useState(false)
  const ask = async () => {
    const isConfirmed = await confirm({
      title: t('account.deletion.confirmTitle'),
      description: t('account.deletion.confirmText'),
      confirmText: t('account.deletion.confirm'),
      destructive: true,
    })
    if (!isConfirmed) return
    setBusy(true)
    // If the request fails, `setSent` is not reached and the former hint stays.
    await tellFailure(async () => setSent(await hostBridge.account.requestDeletionChallenge()))
    setBusy(false)
  }
  // Hours and minutes in the user's language, without a day. Once there is an answer, its hint
  // goes before the one for `isAskedFor`.
  const until = sent && new Intl.DateTimeFormat(currentLocale(), { timeStyle: 'short' }).format(sent.expiresAt)
  return (
    <SettingRow
      label={t('account.deletion.title')}
      hint={
        <span role="status">
          {sent
            ? t('account.deletion.sent', { target: sent.maskedTarget, time: until ?? '' })
            : t(isAskedFor ? 'account.deletion.underway' : 'account.deletion.hint')}
        </span>
      }
    >
      {() => (
        <Button busy={isBusy} onClick={() => void ask()}>
          {t('account.deletion.ask')}
        </Button>
      )}
    </SettingRow>
  )
}
