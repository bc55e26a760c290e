/*
 * Shows the mail address that the host names for billing and opens a new mail to it; without an
 * address there is no row.
 */
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import { SettingRow } from '../../ui/SettingRow'

/** Only where somebody is named who answers. */
export function BillingMailRow() {
  const t = useText()
  const { answer: address } = useHostAnswer(hostBridge.account.billingMail.getAddress)
  if (!address) return null
  const write = async () => {
    // Both parts are encoded, since a bare `&` in the subject would begin another field of the
    // link.
    const link = `mailto:${encodeURIComponent(address)}?subject=${encodeURIComponent(t('account.billingMail.subject'))}`
    // A call that fails counts as not opened; the warning then gets the address.
    const isOpen = await hostBridge.account.billingMail.open(link).catch(() => false)
    if (!isOpen) notices.warning(t('account.billingMail.failed', { address }))
  }
  return (
    <SettingRow label={t('account.billingMail.title')} hint={address}>
      {() => <Button onClick={() => void write()}>{t('account.billingMail.write')}</Button>}
    </SettingRow>
  )
}
