import { currentWindows, type SubscriptionUsage } from '@marnu/maker-shared/subscriptionUsage'
import { useEffect } from 'react'
import { subscriptionUsage, useSubscriptionUsage } from '../../stores/subscriptionUsage'
import { useNow } from '../useNow'

const MINUTE = 60_000
/** The service is a little late with what begins anew. */
const GRACE_MS = 20_000

interface QuotaOptions {
  /** The agent's program is asked when what it has told is older than this. */
  readonly maxAgeMs?: number
  /** Somebody only passes by at first. */
  readonly delayMs?: number
}

export interface KnownQuota {
  readonly usage: SubscriptionUsage | null
  readonly now: number
}

/** What is left of a subscription, asked for again when it is old and when a limit has begun anew. */
export function useQuota(
  providerId: string | undefined,
  { maxAgeMs = 5 * MINUTE, delayMs = 0 }: QuotaOptions = {},
): KnownQuota {
  const usage = useSubscriptionUsage(providerId)
  const now = useNow(MINUTE / 2)
  const { updatedAtMs = 0 } = usage ?? {}
  const isOld = now - updatedAtMs > maxAgeMs
  const hasBegunAnew = usage !== null && currentWindows(usage, now - GRACE_MS).length < usage.windows.length
  const isDue = isOld || hasBegunAnew
  useEffect(() => {
    if (!providerId || !isDue) return
    const ask = () => document.hidden || void subscriptionUsage.refresh(providerId)
    const timer = setTimeout(ask, delayMs)
    window.addEventListener('focus', ask)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('focus', ask)
    }
  }, [providerId, isDue, delayMs])
  return { usage, now }
}
