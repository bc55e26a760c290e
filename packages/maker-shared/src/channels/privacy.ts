import { isRecord } from '../records'
import { type Parse, push, request } from './define'

/** A page of the makers that the user can read: a policy, say. */
export interface LegalDocument {
  readonly kind: 'privacyPolicy' | 'termsOfUse'
  readonly address: string
}

/** What this app could tell its makers, and what they have written about it. */
export interface ReportOffers {
  readonly heartbeat: boolean
  readonly analytics: boolean
  readonly logs: boolean
  readonly documents: readonly LegalDocument[]
}

/** Nothing of what follows counts before the user has agreed. */
interface Agreement {
  readonly privacyConsentAccepted: boolean
}

export interface HeartbeatSettings extends Agreement {
  readonly heartbeatEnabled: boolean
}

export interface AnalyticsSettings extends Agreement {
  readonly analyticsEnabled: boolean
  readonly isCustomized: boolean
}

export interface LogUploadSettings extends Agreement {
  readonly targetConfigured: boolean
  readonly crashAutoUploadEnabled: boolean
  readonly crashAutoUploadCustomized: boolean
  readonly manualUploadAvailable: boolean
}

export interface UploadedLogs {
  /** By this the support finds the logs. */
  readonly uploadCode: string
  readonly records: number
}

/** How the page's part of the usage statistics works here. */
export interface UsageReporting {
  readonly showLog: boolean
  readonly crossSubDomain: boolean
  /** Where the ids of the installation are kept: "localStorage" or "cookie". */
  readonly persistence: string
  readonly linker: readonly unknown[]
}

/** All that the usage statistics can say. */
export type UsageReport = { readonly distinctId: string; readonly deviceId: string } & (
  | { readonly kind: 'page-view'; readonly tag: 'app_start' | 'app_engaged' }
  /** Once a day, for whoever is signed in. */
  | { readonly kind: 'active-user'; readonly tag: 'app_start' | 'app_engaged'; readonly date: string }
)

/** A record that has all of these as booleans, without whatever else it holds. */
const booleans =
  <T extends object>(...keys: readonly (keyof T & string)[]): Parse<T> =>
  (value) => {
    if (!isRecord(value) || keys.some((key) => typeof value[key] !== 'boolean')) return undefined
    return Object.fromEntries(keys.map((key) => [key, value[key]])) as T
  }

/** What is told to the makers of the app, and only with the user's consent. */
export const privacyChannels = {
  privacy: {
    getOffers: request<() => ReportOffers>('privacy:get-offers'),
    getHeartbeatSettings: request<() => HeartbeatSettings>('privacy:get-heartbeat-settings'),
    setHeartbeatEnabled: request<(enabled: boolean) => HeartbeatSettings>('privacy:set-heartbeat-enabled'),
    onHeartbeatSettingsChange: push<HeartbeatSettings>('privacy:heartbeat-settings-change', {
      parse: booleans('privacyConsentAccepted', 'heartbeatEnabled'),
    }),
    /** Taken back, it switches everything off. */
    setConsent: request<(accepted: boolean) => void>('privacy:set-consent'),
    /** Null where the app knows no service for it. */
    getUsageReporting: request<() => UsageReporting | null>('privacy:get-usage-reporting'),
    /** Answers whether it was sent. */
    reportUsage: request<(report: UsageReport) => boolean>('privacy:report-usage'),
  },
  getAnalyticsSettings: request<() => AnalyticsSettings>('analytics:get-settings'),
  setAnalyticsEnabled: request<(enabled: boolean) => AnalyticsSettings>('analytics:set-enabled'),
  resetAnalyticsEnabled: request<() => AnalyticsSettings>('analytics:reset-enabled'),
  onAnalyticsSettingsChange: push<AnalyticsSettings>('analytics:settings-change', {
    parse: booleans('privacyConsentAccepted', 'analyticsEnabled', 'isCustomized'),
  }),
  getLogUploadSettings: request<() => LogUploadSettings>('log-upload:get-settings'),
  setLogUploadCrashAuto: request<(enabled: boolean) => LogUploadSettings>('log-upload:set-crash-auto'),
  resetLogUploadCrashAuto: request<() => LogUploadSettings>('log-upload:reset-crash-auto'),
  onLogUploadSettingsChange: push<LogUploadSettings>('log-upload:settings-change', {
    parse: booleans(
      'targetConfigured',
      'privacyConsentAccepted',
      'crashAutoUploadEnabled',
      'crashAutoUploadCustomized',
      'manualUploadAvailable',
    ),
  }),
  uploadLogs: request<() => UploadedLogs>('log-upload:upload'),
  openLogsDirectory: request<() => { readonly success: boolean }>('logs:open-directory'),
}
