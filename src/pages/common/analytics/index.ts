/*
 * Connects usage reporting to the page. It first asks the host for the reporting configuration and
 * ends there without one, then waits until the account is known, and only then creates the
 * engagement with the page's events, locks and storage. From there on the user's settings decide
 * whether it reports.
 */
import type { AnalyticsSettings } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { account } from '../../stores/account'
import { createEngagement } from './engagement'
import { startRuvex } from './ruvex'

const isPermitted = ({ privacyConsentAccepted, analyticsEnabled }: AnalyticsSettings) =>
  privacyConsentAccepted && analyticsEnabled

/** Reports that the app is in use, where it knows a service for that and the user has agreed. */
export async function followAnalyticsPermission(): Promise<void> {
  const reporting = await hostBridge.privacy.getUsageReporting()
  if (!reporting) return
  await untilUserKnown()
  const { applyAnalyticsPermission } = createEngagement({
    start() {
      const kept = { persistenceEnabled: true, persistencePrefix: 'marnu.ruvex.' }
      return startRuvex({ ...reporting, ...kept }, hostBridge.privacy.reportUsage)
    },
    readUserId: () => account.getSnapshot().state?.user?.id ?? null,
    // Pressing a pointer or key counts as work and may report a new day early; focus alone has to
    // wait for the interval.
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
  // Listening begins before the settings are read, so a change meanwhile isn't lost, and the
  // answer to that read can't override it.
  let isTold = false
  hostBridge.onAnalyticsSettingsChange((settings) => {
    isTold = true
    applyAnalyticsPermission(isPermitted(settings))
  })
  const settings = await hostBridge.getAnalyticsSettings()
  if (!isTold) applyAnalyticsPermission(isPermitted(settings))
}

/** The first report of the start tells of the user as well. The next one is half an hour away. */
function untilUserKnown(): Promise<void> {
  // An undefined state is still pending; a state without a user ends the wait too.
  const isKnown = () => !account.getSnapshot().isOffered || account.getSnapshot().state !== undefined
  if (isKnown()) return Promise.resolve()
  return new Promise((resolve) => {
    const stop = account.subscribe(() => {
      if (!isKnown()) return
      stop()
      resolve()
    })
  })
}
