/*
 * Gives the report switches their state and setters, one hook for each group of settings.
 * `usePushedSettings` is handed a getter, a change listener and initial values; the setters start
 * a host call and pass its promise to `accept`, so the outcome comes from the host's answer.
 */
import { usePushedSettings } from '../../common/usePushedSettings'
import { hostBridge } from '../../host'

/**
 * Spread into each initial state, so consent counts as not given until the host has said
 * otherwise.
 */
const NOT_AGREED = { privacyConsentAccepted: false }

export function useAnalyticsSettings() {
  const { state, accept } = usePushedSettings({
    get: hostBridge.getAnalyticsSettings,
    onChange: hostBridge.onAnalyticsSettingsChange,
    initial: { ...NOT_AGREED, analyticsEnabled: false, isCustomized: false },
  })
  return {
    state,
    setAnalyticsEnabled: (enabled: boolean) => accept(hostBridge.setAnalyticsEnabled(enabled)),
    resetAnalyticsEnabled: () => accept(hostBridge.resetAnalyticsEnabled()),
  }
}

/**
 * The initial values claim nothing: no target, no automatic upload and no manual upload until the
 * real settings are known.
 */
export function useLogUploadSettings() {
  const { state, accept } = usePushedSettings({
    get: hostBridge.getLogUploadSettings,
    onChange: hostBridge.onLogUploadSettingsChange,
    initial: {
      ...NOT_AGREED,
      targetConfigured: false,
      crashAutoUploadEnabled: false,
      crashAutoUploadCustomized: false,
      manualUploadAvailable: false,
    },
  })
  return {
    state,
    setCrashAutoUpload: (enabled: boolean) => accept(hostBridge.setLogUploadCrashAuto(enabled)),
    resetCrashAutoUpload: () => accept(hostBridge.resetLogUploadCrashAuto()),
  }
}

/**
 * The functions of `privacy` are handed over detached from their object, so they must work without
 * `this`.
 */
export function useHeartbeatSettings() {
  const { privacy } = hostBridge
  const { state, accept } = usePushedSettings({
    get: privacy.getHeartbeatSettings,
    onChange: privacy.onHeartbeatSettingsChange,
    initial: { ...NOT_AGREED, heartbeatEnabled: false },
  })
  return { state, setHeartbeatEnabled: (enabled: boolean) => accept(privacy.setHeartbeatEnabled(enabled)) }
}
