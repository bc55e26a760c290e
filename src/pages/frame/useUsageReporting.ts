import { useEffect } from 'react'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { untilAtRest } from '../stores/sessions/untilAtRest'
import { isMainWindow } from './boot/isMainWindow'

let isBegun = false

/** Usage statistics, as far as the app knows a service for them and the user has agreed. Else none of it even loads. */
export function useUsageReporting(): void {
  useEffect(() => {
    if (!isMainWindow || isBegun) return
    isBegun = true
    begin().catch((error: unknown) => createPageLogger('renderer/analytics').warn('nothing is reported', { error }))
  }, [])
}

async function begin(): Promise<void> {
  await untilAtRest()
  const { analytics } = await hostBridge.privacy.getOffers()
  if (!analytics) return
  const { followAnalyticsPermission } = await import('../common/analytics')
  await followAnalyticsPermission()
}
