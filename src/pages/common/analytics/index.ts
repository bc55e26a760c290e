import type { AnalyticsSettings, AuthState } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { createEngagement } from './engagement'
import { startRuvex } from './ruvex'

const isPermitted = ({ privacyConsentAccepted, analyticsEnabled }: AnalyticsSettings) =>
  privacyConsentAccepted && analyticsEnabled

/** Reports that the app is in use, where it knows a service for that and the user has agreed. */
export async function followAnalyticsPermission(): Promise<void> {
  const reporting = await hostBridge.privacy.getUsageReporting()
  if (!reporting) return
  let userId: string | null = null
  const noteUser = (state: AuthState | null) => {
    userId = state?.user?.id ?? null
  }
  const { applyAnalyticsPermission } = createEngagement({
    start() {
      hostBridge.account.onStateChanged(noteUser)
      hostBridge.account.initialize().then(noteUser, () => {}) // nobody is signed in, then
      const kept = { persistenceEnabled: true, persistencePrefix: 'marnu.ruvex.' }
      return startRuvex({ ...reporting, ...kept }, hostBridge.privacy.reportUsage)
    },
    readUserId: () => userId,
    watchUse(onUse) {
      const stopped = new AbortController()
      const follow = { capture: true, passive: true, signal: stopped.signal }
      for (const event of ['pointerdown', 'keydown']) window.addEventListener(event, () => onUse(true), follow)
      window.addEventListener('focus', () => onUse(false), follow)
      return () => stopped.abort()
    },
    log: createPageLogger('renderer/analytics'),
    locks: navigator.locks,
    storage: localStorage,
    now: Date.now,
  })
  let isTold = false
  hostBridge.onAnalyticsSettingsChange((settings) => {
    isTold = true
    applyAnalyticsPermission(isPermitted(settings))
  })
  const settings = await hostBridge.getAnalyticsSettings()
  if (!isTold) applyAnalyticsPermission(isPermitted(settings))
}
