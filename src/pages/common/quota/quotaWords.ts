import {
  currentWindows,
  isUsedUp,
  type SubscriptionUsage,
  type UsageWindow,
} from '@marnu/maker-shared/subscriptionUsage'
import { currentLocale, type Translate } from '../../texts'
import { narrowUnit } from '../narrowUnit'
import { resetTime } from '../usageWords'
import { timeUntilUsedUp } from './pace'

const HOUR = 60
const DAY = 24 * HOUR

/** "2h 10m", "3d 4h": two units are enough, and one for what is only reckoned. Begun minutes count. */
function formatSpan(ms: number, isRough = false): string {
  const exact = Math.max(1, Math.ceil(ms / 60_000))
  const unit = exact >= DAY ? DAY : exact >= HOUR ? HOUR : 1
  const total = isRough ? Math.round(exact / unit) * unit : exact
  const days = Math.floor(total / DAY)
  const hours = Math.floor((total % DAY) / HOUR)
  const parts = [
    [days, 'day'],
    [hours, 'hour'],
    [days ? 0 : total % HOUR, 'minute'],
  ] as const
  const locale = currentLocale()
  const texts = parts.flatMap(([count, unit]) => (count ? [narrowUnit(locale, unit).format(count)] : []))
  return new Intl.ListFormat(locale, { type: 'unit', style: 'narrow' }).format(texts)
}

/** A limit, as far as it is known now. */
export interface Quota {
  readonly window: UsageWindow
  /** It has begun anew since it was told: nobody knows what is left. */
  readonly hasBegunAnew: boolean
}

/** What holds for all models comes first, and the shorter times before the longer ones. */
export function quotasOf(usage: SubscriptionUsage, now: number): readonly Quota[] {
  const current = currentWindows(usage, now)
  return usage.windows
    .toSorted((a, b) => Number(Boolean(a.models)) - Number(Boolean(b.models)) || (a.minutes ?? 0) - (b.minutes ?? 0))
    .map((window) => ({ window, hasBegunAnew: !current.includes(window) }))
}

/** Whole, but never nothing as long as there is something. */
export const percentLeft = ({ usedPercent }: UsageWindow): number =>
  usedPercent >= 100 ? 0 : Math.max(1, Math.floor(100 - usedPercent))

export function leftOf(t: Translate, { window, hasBegunAnew }: Quota): string {
  if (hasBegunAnew) return ''
  return isUsedUp(window)
    ? t('settings.providers.usage.usedUp')
    : t('accountUsage.left', { percent: percentLeft(window) })
}

/** When a limit begins anew, and whether it will last until then. */
export function outlookOf(t: Translate, { window, hasBegunAnew }: Quota, now: number): readonly string[] {
  if (hasBegunAnew) return [t('accountUsage.begunAnew')]
  const { resetsAtMs } = window
  if (!resetsAtMs) return []
  const lasts = timeUntilUsedUp(window, now)
  return [
    t('accountUsage.resetsIn', { reset: resetTime(t, window, now), duration: formatSpan(resetsAtMs - now) }),
    ...(lasts === undefined ? [] : [t('accountUsage.runsOut', { duration: formatSpan(lasts, true) })]),
  ]
}
