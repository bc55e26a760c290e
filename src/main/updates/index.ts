/*
 * Builds the update service from its parts and serves it to the windows. A check that finds a
 * version stages it and sets the status, which starts regular looks at whether the app may
 * restart. Each look asks the gate, and the relaunch asks it again before the app leaves. The
 * status, the staged patch and the settings are shared by all these paths, so a change of channel
 * has to hold the patch until the new setting is known. Repeated checks begin only with `start`,
 * while the channels are served from creation on.
 */
import path from 'node:path'
import {
  type AutoUpdateSettings,
  UPDATE_CHECK_RESULTS,
  type UpdateChannelSettings,
  updateChannels,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord } from '@marnu/maker-shared/records'
import type { Shell } from '../../shell/types'
import { requireString } from '../foundation/arguments'
import { type Clock, systemClock } from '../foundation/clock'
import { createLogger } from '../foundation/logger'
import type { Router } from '../foundation/router'
import { createStops } from '../foundation/stops'
import { evaluateRelaunchBusyActivity, type RelaunchActivitySources } from './busyActivity'
import { findInstallation } from './installation'
import { REPORT_FILE, takeInstallFault } from './installer/report'
import { CHECK_INTERVAL_MS, RELAUNCH_LOOK_MS } from './limits'
import { parseAppUpdateVersion, platformKey } from './manifest'
import { type ApplyAnswer, type ApplyRequest, createRelaunch } from './relaunch'
import { createRelaunchGate } from './relaunchGate'
import { createReleaseNotes } from './releaseNotes'
import { type ChannelHold, createPatchKeeper } from './stagedPatch'
import { sweepStaleUpdateTempDirs } from './staleTemp'
import { createStatusKeeper } from './status'
import { createUpdateCheck } from './updateCheck'
import { supportsBetaUpdateChannel, type UpdateSettings } from './updateSettings'
import { checkWindowsUpdaterPrerequisites, RUNTIME_MISSING } from './windowsRuntime'

export type { RelaunchActivitySources } from './busyActivity'
export type { ApplyAnswer, ApplyRequest } from './relaunch'

export interface UpdatesOptions {
  readonly shell: Pick<Shell, 'facts' | 'paths' | 'power'>
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly fetch: typeof globalThis.fetch
  /** Where releases are published. */
  readonly base: string
  readonly userDataDir: string
  readonly settings: UpdateSettings
  readonly activity: RelaunchActivitySources
  /** Ends the app in an orderly way. */
  readonly quit: () => void
  /** The app has ended for a new version, and still is the old one. */
  readonly onNotInstalled: (reason: string) => void
  readonly clock?: Clock
}

export interface Updates {
  /** Looks for a new version now and every few hours, and installs it by itself where the user wants that. */
  start(): Promise<void>
  apply(request?: ApplyRequest): Promise<ApplyAnswer>
  /** False for an installation that only the user can replace. */
  readonly canInstall: boolean
  /** The version that could be installed now. */
  readyVersion(): string | null
  probeBetaManifest(timeoutMs?: number): Promise<boolean>
  /** Turns test versions on unless the user has chosen; answers whether it did. */
  enableUncustomizedBetaChannel(mayStill?: () => boolean): Promise<boolean>
  dispose(): void
}

/** Keeps the installed app current. */
export async function createUpdates(options: UpdatesOptions): Promise<Updates> {
  const { shell, router, fetch, base, userDataDir, settings, activity, quit, clock = systemClock } = options
  const { facts, paths, power } = shell
  const log = createLogger('updates')
  const folder = path.join(userDataDir, 'updates')
  // Found once for the life of the service. A 'clone' is a development copy, a 'system'
  // installation needs the user's consent to be replaced, and a 'user' one can be replaced
  // unattended.
  const installation = await findInstallation(paths.app, paths.home, log)
  // Apart from its own timer, nothing else in this function calls `lookWhileReady`. Without this
  // callback a ready version would wait for the user or the next start.
  const status = createStatusKeeper(router, lookWhileReady)
  const patches = createPatchKeeper({
    folder,
    getPhase: () => status.get().status,
    setIdle: () => status.set({ status: 'idle' }),
    log,
  })
  const checks = createUpdateCheck({
    ...{ base, folder, installation, patches, status, fetch, clock, log },
    runningVersion: facts.version,
    // Asked through a function, so that a change of channel holds for later checks without
    // rebuilding anything.
    followsBeta: () => settings.channel.read().enableBeta,
  })
  const relaunch = createRelaunch({
    ...{ folder, installation, patches, status, quit, log },
    workersDir: paths.workers,
    resourcesDir: paths.resources,
    ensurePrerequisites: () => ensureWindowsUpdaterPrerequisites(),
  })
  const gate = createRelaunchGate({
    // Read afresh for each question. While the updater's libraries are missing, the gate is told
    // 'error', even if a version is ready.
    readCurrent: () => ({
      enabled: settings.auto.read().autoRelaunchOnIdle,
      requiresInteractiveAuth: installation.kind === 'system',
      isDev: installation.kind === 'clone',
      // A fault of the system's doesn't go away by itself.
      status: status.get().errorCode === RUNTIME_MISSING ? 'error' : status.get().status,
      isRelaunching: relaunch.isRelaunching(),
    }),
    isBusy: async () => (await evaluateRelaunchBusyActivity(activity)).busy,
    power,
    now: clock.now,
  })
  const notes = createReleaseNotes({
    ...{ base, platformKey: platformKey(), fetch, log, now: clock.now },
    wait: (milliseconds) => new Promise<void>((resolve) => void clock.setTimer(resolve, milliseconds)),
  })
  const stops = createStops(log)
  stops.add(gate.dispose)

  // Answers whether the updater can run, and also keeps the status in step by adding or removing
  // the error code. Only Windows needs the look.
  function ensureWindowsUpdaterPrerequisites({ allowBundledRuntime = true } = {}): boolean {
    if (facts.platform !== 'win32') return true
    const systemRoot = process.env.SystemRoot ?? process.env.WINDIR
    const { isSatisfied, missing } = checkWindowsUpdaterPrerequisites(
      systemRoot,
      allowBundledRuntime ? paths.resources : null,
    )
    // The code is split off, so that `current` can be set again without it.
    const { errorCode, ...current } = status.get()
    if (isSatisfied) {
      // Only its own code is cleared. Any other error in the status stays.
      if (errorCode === RUNTIME_MISSING) status.set(current)
      return true
    }
    log.error('the updater needs libraries that are missing', { missing })
    // Set just once, as repeating it would report a change where there is none.
    if (errorCode !== RUNTIME_MISSING) status.set({ ...current, errorCode: RUNTIME_MISSING })
    return false
  }

  // Doubles as a flag: it is set while a look is due or under way.
  let stopLooking: (() => void) | undefined
  /** As long as something is ready, the user may leave at any time. */
  function lookWhileReady(): void {
    // The status can change often, but there must be one chain of looks, not one for each change.
    if (stopLooking || status.get().status !== 'ready') return
    // The flag is cleared only after the evaluation. Cleared earlier, a status change during it
    // would start a second chain. The call that follows ends the chain if nothing is ready any
    // more.
    stopLooking = clock.setTimer(async () => {
      await evaluateAutoRelaunch('interval')
      stopLooking = undefined
      lookWhileReady()
    }, RELAUNCH_LOOK_MS)
  }

  let stopChecking = () => {}
  // The interval counts from the end of a check, so checks of this chain never overlap. `finally`
  // keeps the chain going after one that failed.
  const checkAgainLater = () => {
    stopChecking = clock.setTimer(() => void checks.check().finally(checkAgainLater), CHECK_INTERVAL_MS)
  }
  // Wrapped in functions, because both variables are replaced with each new timer. Passed
  // directly, they would be read now, before any timer exists.
  stops.add(
    () => stopLooking?.(),
    () => stopChecking(),
  )

  /** Whoever comes back while the version is being unpacked finds the app as it was. */
  const relaunchWhileIdle = () =>
    relaunch.apply({
      // The relaunch is already under way when this is asked. `isLeaving` tells the gate so, as it
      // could otherwise answer 'relaunching' because of this very attempt.
      mayLeave: async () => (await gate.getAutoRelaunchBlockReasonForCurrentState({ isLeaving: true })) === null,
    })

  /** Never fails: the next look decides anew. */
  async function evaluateAutoRelaunch(trigger: string): Promise<void> {
    // The relaunch is covered as well. Callers don't await a result or catch anything, and a
    // rejection inside the timer would leave `stopLooking` set and end the looks.
    try {
      const reason = await patches.whileDeciding(gate.getAutoRelaunchBlockReasonForCurrentState)
      if (reason) return
      log.info('nobody works with the app: it is updated now', { trigger })
      await relaunchWhileIdle()
    } catch (error) {
      log.warn('it can not be told whether the app may restart', error)
    }
  }

  /** What is to become of a version that was ready before the app started. */
  async function buildStartupReadyReply(version: string | undefined) {
    // Comes first, since it also shows missing libraries in the status.
    const isPossible = ensureWindowsUpdaterPrerequisites()
    // Without the libraries the gate isn't asked. The reason is null then, and `isPossible` alone
    // makes the action 'none'.
    const reason = isPossible ? await patches.whileDeciding(gate.getAutoRelaunchBlockReasonForCurrentState) : null
    if (reason) {
      log.info(`startup update relaunch deferred (${reason}); patch v${version ?? '<unknown>'} remains ready`)
    }
    return { hasUpdate: true, action: isPossible && !reason ? 'relaunch' : 'none', version } as const
  }

  // The setting can be on where it has no effect, so the windows are told both.
  const autoSettings = (): AutoUpdateSettings => ({
    autoRelaunchOnIdle: settings.auto.read().autoRelaunchOnIdle,
    isPossible: installation.kind === 'user',
  })

  /** What is ready belongs to the channel that was in force until now. */
  function changeChannel(
    { mayChange, fault, told }: { readonly mayChange: boolean; readonly fault: string; readonly told: string },
    write: () => void,
  ): UpdateChannelSettings {
    const before = settings.channel.read().enableBeta
    // Taken before the write, and only if the channel could change. It ends in one of two ways:
    // dropped when the write fails or the channel stays, committed when it changes.
    const hold = mayChange ? patches.holdForChannelChange() : undefined
    try {
      write()
    } catch (error) {
      // The old channel is still in force, so its version may be used again. The caller gets a
      // fixed text, and the details go to the log.
      hold?.drop()
      log.error(fault, error)
      return throwIpcError('INTERNAL', told)
    }
    return settle(before, hold)
  }

  function settle(before: boolean, hold: ChannelHold | undefined): UpdateChannelSettings {
    // Compares what is in force now, not what was asked for. For example, `enableUnlessChosen` may
    // leave beta off.
    const now = settings.channel.read()
    if (now.enableBeta === before) hold?.drop()
    else {
      // The old version is given up before the new check starts. The check isn't awaited, so the
      // caller has its answer without waiting for a download.
      hold?.commit()
      void checks.check()
    }
    return now
  }

  stops.add(
    router.serve(updateChannels, {
      getUpdateStatus: status.get,
      async checkForUpdate() {
        const result = await checks.checkForUpdate()
        log.info('somebody has looked for a new version', { result })
        // Results that the channel doesn't know are told as 'idle'.
        return { result: UPDATE_CHECK_RESULTS.find((known) => known === result) ?? 'idle' }
      },
      async isRelaunchBlocked(_, probe) {
        const { busy, reasons } = await evaluateRelaunchBusyActivity(activity)
        // A silent probe gets the same answer and merely leaves no line in the log.
        const isSilent = isRecord(probe) && probe.silent === true
        if (busy && !isSilent) log.info('manual relaunch has live activity', { reasons })
        return busy
      },
      async relaunchForUpdate() {
        // No `mayLeave` here: a restart that was asked for doesn't depend on the user being idle.
        // Answers other than a failure are told as null.
        const answer = await relaunch.apply()
        return answer.status === 'failed' ? { errorCode: answer.errorCode, reason: answer.reason } : null
      },
      getAutoUpdateSettings: autoSettings,
      setAutoUpdateSettings(_, change) {
        if (!isRecord(change)) return throwIpcError('INVALID_PARAMS', 'auto update settings payload required')
        const { autoRelaunchOnIdle } = change
        if (typeof autoRelaunchOnIdle !== 'boolean') {
          return throwIpcError('INVALID_PARAMS', 'autoRelaunchOnIdle required (boolean)')
        }
        settings.auto.writePatch({ autoRelaunchOnIdle })
        // Decides now instead of at the next look, without holding up the answer. It has to follow
        // the write, because the gate reads the setting.
        void evaluateAutoRelaunch('settings-set')
        return autoSettings()
      },
      resetAutoUpdateSettings() {
        settings.auto.reset()
        return autoSettings()
      },
      getUpdateChannelSettings: settings.channel.read,
      setUpdateChannelSettings(_, change) {
        // Checked before the payload, so such a build gets this answer whatever was sent.
        if (!supportsBetaUpdateChannel(process.platform, process.arch)) {
          return throwIpcError('INVALID_PARAMS', 'This build does not support the beta update channel')
        }
        if (!isRecord(change)) return throwIpcError('INVALID_PARAMS', 'update channel settings payload required')
        const { enableBeta } = change
        if (typeof enableBeta !== 'boolean') {
          return throwIpcError('INVALID_PARAMS', 'enableBeta required (boolean)')
        }
        // The same value is still written, since it records a choice, but then nothing needs to be
        // held.
        const mayChange = settings.channel.read().enableBeta !== enableBeta
        const faults = { fault: 'writeEnableBeta failed:', told: 'failed to write update channel settings' }
        return changeChannel({ mayChange, ...faults }, () => settings.channel.choose(enableBeta))
      },
      resetUpdateChannelSettings() {
        // A reset is expected to change the channel only when beta is on.
        const mayChange = settings.channel.read().enableBeta
        const faults = {
          fault: 'resetUpdateChannelSettings failed:',
          told: 'failed to reset update channel settings',
        }
        return changeChannel({ mayChange, ...faults }, settings.channel.reset)
      },
      getReleaseNotes(_, version) {
        // Text that is no version yields null without a request.
        const known = parseAppUpdateVersion(requireString(version, 'version', { maxLength: 64 }))
        return known ? notes.fetchReleaseNotes(known) : null
      },
      listReleaseNotes: notes.fetchReleaseNotesIndex,
    }),
  )

  return {
    async start() {
      // A development copy neither checks nor sets a timer.
      if (installation.kind === 'clone') return
      // The fault of the last attempt is told before this start can begin another one.
      const fault = takeInstallFault(path.join(folder, REPORT_FILE), log)
      if (fault !== null) options.onNotInstalled(fault)
      await sweepStaleUpdateTempDirs(paths.temp, clock.now(), log)
      checks.tidyUp()
      // The next check is scheduled even if this one fails, though `start` itself then rejects.
      const result = await checks.check().finally(checkAgainLater)
      if (result !== 'ready') return
      const { action } = await buildStartupReadyReply(status.get().version)
      // The gate has just agreed, but unpacking takes time, so `relaunchWhileIdle` asks it once
      // more.
      if (action === 'relaunch') await relaunchWhileIdle()
    },
    apply: relaunch.apply,
    canInstall: installation.kind === 'user' || installation.kind === 'system',
    // A version that is staged but not usable at the moment counts as none.
    readyVersion: () => (patches.isUsable() ? (patches.get()?.version ?? null) : null),
    probeBetaManifest: checks.probeBetaManifest,
    async enableUncustomizedBetaChannel(mayStill = () => true) {
      const { enableBeta, isCustomized } = settings.channel.read()
      // Nothing is held or written when beta is on already or the user has decided.
      if (enableBeta || isCustomized) return false
      const hold = patches.holdForChannelChange()
      try {
        await settings.channel.enableUnlessChosen(mayStill)
      } catch (error) {
        hold.drop()
        throw error
      }
      // `enableBeta` is false at this point, so the hold is committed only if beta really was
      // turned on.
      const now = settle(enableBeta, hold)
      // No window asked for this change, so they have to be told.
      if (now.enableBeta) router.push(updateChannels.onUpdateChannelSettings, now)
      return now.enableBeta
    },
    dispose: stops.dispose,
  }
}
