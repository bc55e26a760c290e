import { QuotaList } from '../../common/quota/QuotaList'
import { useQuota } from '../../common/quota/useQuota'
import { useText } from '../../texts'
import { SettingGroup } from '../../ui/SettingRow'

/** How much is left of each limit of a subscription. Nothing as long as nobody knows. */
export function SubscriptionLimits({ providerId }: { readonly providerId: string }) {
  const t = useText()
  const quota = useQuota(providerId, { maxAgeMs: 0 })
  if (!quota.usage?.windows.length) return null
  return (
    <SettingGroup title={t('settings.providers.usage.title')}>
      <QuotaList {...quota} />
    </SettingGroup>
  )
}
