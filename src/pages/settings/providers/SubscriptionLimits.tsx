import { currentWindows, isUsedUp, type UsageWindow } from '@marnu/maker-shared/subscriptionUsage'
import { useEffect } from 'react'
import { limitName, resetTime } from '../../common/usageWords'
import { subscriptionUsage, useSubscriptionUsage } from '../../stores/subscriptionUsage'
import { useText } from '../../texts'
import { SettingGroup } from '../../ui/SettingRow'
import styles from './SubscriptionLimits.module.css'

/** How much of each limit of a subscription is used. Nothing as long as nobody knows. */
export function SubscriptionLimits({ providerId }: { readonly providerId: string }) {
  const t = useText()
  const usage = useSubscriptionUsage(providerId)
  useEffect(() => {
    const refresh = () => void subscriptionUsage.refresh(providerId)
    refresh()
    window.addEventListener('focus', refresh)
    return () => window.removeEventListener('focus', refresh)
  }, [providerId])
  const now = Date.now()
  const windows = usage ? currentWindows(usage, now).toSorted(inOrder) : []
  if (!windows.length) return null
  return (
    <SettingGroup title={t('settings.providers.usage.title')}>
      <ul>
        {windows.map((window) => {
          const name = limitName(t, window)
          const percent = Math.round(window.usedPercent)
          return (
            <li key={window.id} className={styles.limit} data-used-up={isUsedUp(window) || undefined}>
              <span>{name}</span>
              <span className={styles.used}>{t('settings.providers.usage.used', { percent })}</span>
              <meter className={styles.bar} aria-label={name} min={0} max={100} value={percent} />
              <span className={styles.reset}>{resetTime(t, window, now)}</span>
            </li>
          )
        })}
      </ul>
    </SettingGroup>
  )
}

/** What holds for all models comes first, and the shorter times before the longer ones. */
const inOrder = (a: UsageWindow, b: UsageWindow) =>
  Number(Boolean(a.models)) - Number(Boolean(b.models)) || (a.minutes ?? 0) - (b.minutes ?? 0)
