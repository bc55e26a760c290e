/*
 * Ties the privacy settings to what may leave the app: the heartbeat, uploads of logs and crashes,
 * and usage reports. Pages change the settings through the served handlers; each change is
 * written, told to the windows and then followed by the heartbeat. The account is loaded late and
 * shared by all who need it. An owner's opening brings the heartbeat to life and his leaving stops
 * it, while consent and the single switches are asked for again whenever something is about to be
 * sent.
 */
import {
  type AnalyticsSettings,
  type AuthState,
  type HeartbeatSettings,
  type LogUploadSettings,
  privacyChannels,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Unsubscribe } from '../../shell/types'
import type { Accounts } from '../accounts'
import { requireBoolean } from '../foundation/arguments'
import { systemClock } from '../foundation/clock'
import { createLogger } from '../foundation/logger'
import type { Network } from '../foundation/network'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import type { PrivacySettings } from '../foundation/settings'
import { createStops } from '../foundation/stops'
import { NOTHING_ALLOWED, noteAuthColdStartState } from './consentMigration'
import { initHeartbeatService } from './heartbeat'
import { createLogUpload, type LogUploadOptions } from './logUpload'
import type { PrivacySettingsFile } from './logUpload/gate'
import type { ReporterFacts } from './logUpload/uploadMetadata'
import type { ReportTargets } from './reportTargets'
import { readUsageReport, reportUsage } from './usage/reportUsage'

/** Who is signed in with the company's cloud. */
export interface ReporterAccount {
  getAuthState(): AuthState
  onAuthStateChange(listener: () => void): Unsubscribe
  /** The cloud has confirmed the sign-in in this run. */
  isVerified(): boolean
}

export interface PrivacyOptions {
  readonly logsDir: string
  /** Crashes of which the makers haven't heard. */
  readonly markersDir: string
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  readonly accounts: Pick<Accounts, 'onOwnerOpened'>
  readonly settings: PrivacySettingsFile
  readonly network: Pick<Network, 'fetch' | 'getClientEndpoint' | 'initClientEndpoints'>
  readonly targets: ReportTargets
  /** Null in an app that knows no cloud. It loads with the first call. */
  readonly account: (() => Promise<ReporterAccount>) | null
  /**
   * The three fields left out can change while the app runs, so they are added when the facts are
   * read.
   */
  readonly facts: Omit<ReporterFacts, 'userId' | 'deviceId' | 'uiLanguage'>
  readonly uiLanguage: () => string
  readonly deviceId: () => string
  readonly getPreviousRunReports: LogUploadOptions['getPreviousRunReports']
}

/** All that is told to the makers of the app, each part of it only while the user wants that. */
export function createPrivacy(options: PrivacyOptions) {
  const { router, settings, network, targets, facts, captureOwner } = options
  const log = createLogger('privacy')
  const stops = createStops(log)
  let account: ReporterAccount | undefined
  /** While the data of one owner makes way for that of the next, nobody has agreed to anything. */
  let isOwnerThere = false

  // Never loads the account itself: until someone else has done so, or while the sign-in isn't
  // confirmed, the answer is null.
  const verifiedUser = () => {
    const user = account?.isVerified() ? account.getAuthState().user : undefined
    return user?.id ?? null
  }
  const heartbeat = initHeartbeatService(() => isOwnerThere && allows('heartbeatEnabled'), {
    network,
    platform: facts.platform,
    appVersion: facts.appVersion,
    getVerifiedUserId: verifiedUser,
    clock: systemClock,
    log: createLogger('heartbeat'),
  })
  const logUpload = createLogUpload({
    target: targets.logs,
    settings,
    fetch: network.fetch,
    logsDir: options.logsDir,
    markersDir: options.markersDir,
    appVersion: facts.appVersion,
    // Waits for the account, but goes on without a user when there is none or it can't be loaded.
    async readFacts() {
      const userId = (await getAccount())?.getAuthState().user?.id ?? ''
      return { ...facts, userId, deviceId: options.deviceId(), uiLanguage: options.uiLanguage() }
    },
    getPreviousRunReports: options.getPreviousRunReports,
    clock: systemClock,
    log: createLogger('log-upload'),
  })
  stops.add(heartbeat.dispose, logUpload.dispose)

  // Needs settings that can be read, the consent and the switch itself. A switch that is on counts
  // for nothing while the consent is false.
  function allows(what: keyof typeof NOTHING_ALLOWED): boolean {
    settings.invalidateIfChanged()
    const found = settings.read()
    return settings.isReadable() && found.privacyConsentAccepted && found[what]
  }

  // Callers at the same time share this promise, so the account is loaded once and gets one
  // listener.
  let following: Promise<ReporterAccount> | undefined
  async function getAccount(): Promise<ReporterAccount | undefined> {
    if (!options.account) return undefined
    following ??= options.account().then((loaded) => {
      account = loaded
      stops.add(loaded.onAuthStateChange(heartbeat.follow))
      return loaded
    })
    return following.catch((error) => {
      // Forgetting the failed promise lets the next call try again. This one gets undefined
      // instead of an error, so callers needn't catch anything.
      following = undefined
      log.warn('reports go without an account', { error })
      return undefined
    })
  }

  async function followSettings(): Promise<void> {
    // The account has to be there before the heartbeat follows, as no user is found without it.
    // When the heartbeat isn't allowed nothing is loaded, and following then only stops one that
    // runs.
    if (allows('heartbeatEnabled')) await getAccount()
    heartbeat.follow()
  }

  const heartbeatSettings = (): HeartbeatSettings => {
    const { privacyConsentAccepted, heartbeatEnabled } = settings.read()
    return { privacyConsentAccepted, heartbeatEnabled }
  }
  const analyticsSettings = (): AnalyticsSettings => {
    const { value, customizedKeys } = settings.readState()
    const { privacyConsentAccepted, analyticsEnabled } = value
    return { privacyConsentAccepted, analyticsEnabled, isCustomized: customizedKeys.includes('analyticsEnabled') }
  }
  // Uploading by hand needs a target and the consent, but not the switch for crashes.
  const logUploadSettings = (): LogUploadSettings => {
    const { value, customizedKeys } = settings.readState()
    const { privacyConsentAccepted, crashAutoUploadEnabled } = value
    return {
      targetConfigured: targets.logs !== null,
      privacyConsentAccepted,
      crashAutoUploadEnabled,
      crashAutoUploadCustomized: customizedKeys.includes('crashAutoUploadEnabled'),
      manualUploadAvailable: targets.logs !== null && privacyConsentAccepted,
    }
  }

  // The write comes first, because the windows are told what is read back from the settings.
  // Nobody waits for the heartbeat, which may have to load the account.
  function change(patch: Partial<PrivacySettings>): void {
    settings.writePatch(patch)
    tellWindows()
    void followSettings()
  }

  // All three are sent whatever has changed, since each of them carries the consent.
  function tellWindows(): void {
    const owner = captureOwner()
    owner.push(privacyChannels.privacy.onHeartbeatSettingsChange, heartbeatSettings())
    owner.push(privacyChannels.onAnalyticsSettingsChange, analyticsSettings())
    owner.push(privacyChannels.onLogUploadSettingsChange, logUploadSettings())
  }

  // Switching off works without consent. Switching on without it throws before anything is
  // written, so neither the windows nor the heartbeat hear of it.
  function allow(what: keyof typeof NOTHING_ALLOWED, isWanted: unknown): void {
    const isOn = requireBoolean(isWanted, 'enabled')
    settings.invalidateIfChanged()
    if (isOn && !settings.read().privacyConsentAccepted) {
      throwIpcError('PRIVACY_CONSENT_REQUIRED', 'privacy policy consent is required')
    }
    change({ [what]: isOn })
  }

  /** What is read from a page is answered from the disk as it is now. */
  const fresh =
    <T>(read: () => T) =>
    () => {
      settings.invalidateIfChanged()
      return read()
    }
  const changed =
    <T>(what: keyof typeof NOTHING_ALLOWED, read: () => T) =>
    (_caller: unknown, enabled: unknown) => {
      allow(what, enabled)
      return read()
    }
  // Asks for no consent, unlike switching on. The answer is what holds after the write.
  const reset =
    <T>(what: keyof typeof NOTHING_ALLOWED, read: () => T) =>
    () => {
      change({ [what]: undefined })
      return read()
    }

  // These two have no handler here, so they are taken out of what the router is given to serve.
  const { openLogsDirectory: _, ...served } = privacyChannels
  const { getOffers: __, ...privacy } = served.privacy
  stops.add(
    router.serve(
      { ...served, privacy },
      {
        privacy: {
          getHeartbeatSettings: fresh(heartbeatSettings),
          setHeartbeatEnabled: changed('heartbeatEnabled', heartbeatSettings),
          setConsent(_caller, accepted) {
            const isAccepted = requireBoolean(accepted, 'accepted')
            // Happens at every refusal, even when the consent was already missing and nothing gets
            // written below.
            if (!isAccepted) logUpload.forgetCrashes()
            // Nothing comes on that was switched on before, under another consent or none.
            if (isAccepted !== settings.read().privacyConsentAccepted) {
              // Both directions put all three switches off: going from false to true leaves the
              // consent true and each switch false until the user turns it on. Repeating the
              // present answer writes nothing and so keeps the switches.
              change({ ...NOTHING_ALLOWED, privacyConsentAccepted: isAccepted })
            }
          },
          getUsageReporting: () => targets.usage?.reporting ?? null,
          async reportUsage(_caller, value) {
            const report = readUsageReport(value)
            const target = targets.usage
            if (!target || !allows('analyticsEnabled')) return false
            // Only this kind waits for the account. Other reports go with the user if he happens
            // to be known already, and otherwise with null.
            if (report.kind === 'active-user') await getAccount()
            // The user may have thought better of it meanwhile.
            if (!allows('analyticsEnabled')) return false
            const { fetch } = network
            const { appVersion, platform } = facts
            return reportUsage(report, { fetch, target, appVersion, platform, userId: verifiedUser(), log })
          },
        },
        getAnalyticsSettings: fresh(analyticsSettings),
        setAnalyticsEnabled: changed('analyticsEnabled', analyticsSettings),
        resetAnalyticsEnabled: reset('analyticsEnabled', analyticsSettings),
        getLogUploadSettings: fresh(logUploadSettings),
        setLogUploadCrashAuto: changed('crashAutoUploadEnabled', logUploadSettings),
        resetLogUploadCrashAuto: reset('crashAutoUploadEnabled', logUploadSettings),
        uploadLogs: logUpload.uploadNow,
      },
    ),
  )

  stops.add(
    options.accounts.onOwnerOpened(() => {
      // Has to be set before the settings are followed, as the heartbeat isn't allowed without an
      // owner.
      isOwnerThere = true
      // He may have agreed to something else than the last one.
      tellWindows()
      void (async () => {
        // The account is loaded for the migration only while that is still open. If it can't be
        // had, the migration stays open for the next time an owner is opened.
        const isLeft = !settings.read().legacyConsentMigrationClosed
        const found = isLeft ? await getAccount() : undefined
        // The owner may have gone while the account was loading. The migration comes before
        // following the settings, so that a heartbeat which it switches off doesn't start first.
        if (found && isOwnerThere) noteAuthColdStartState(found.getAuthState(), settings, log)
        await followSettings()
      })()
      return () => {
        // Set first, so that a change of the sign-in after this starts nothing. Disposing of the
        // heartbeat only stops the running one, and the same service can start again for the next
        // owner.
        isOwnerThere = false
        heartbeat.dispose()
      }
    }),
  )

  // Disposing ends all that was gathered on the way: the heartbeat, the log upload, the served
  // handlers and the listeners for account and owner.
  return {
    handleFatalShutdown: logUpload.handleFatalShutdown,
    scheduleStartupBackfill: logUpload.scheduleStartupBackfill,
    dispose: stops.dispose,
  }
}
