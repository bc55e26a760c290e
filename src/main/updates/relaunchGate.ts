/*
 * Weighs whether the app may restart unasked, and names the first thing that stands against it.
 * The gate gathers the facts: what its owner knows at the moment, the idle state of the computer,
 * running work, and two times it remembers between looks. A function without state then turns them
 * into a reason, or null. The owner's facts come first, since they can spare the slower questions,
 * and are read again after the waiting.
 */
import type { UpdatePhase } from '@marnu/maker-shared/channels'
import type { ShellPower } from '../../shell/types'
import {
  AUTO_UPDATE_BUSY_QUIET_PERIOD_MS,
  AUTO_UPDATE_IDLE_THRESHOLD_SECONDS,
  AUTO_UPDATE_RESUME_COOLDOWN_MS,
} from './limits'

export type AutoRelaunchBlockReason =
  | 'disabled'
  | 'interactive-auth'
  | 'dev'
  | 'not-ready'
  | 'relaunching'
  | 'busy'
  | 'recent-busy'
  | 'recent-resume'
  | 'screen-state-unknown'
  | 'user-active'

export interface RelaunchDecision {
  readonly enabled: boolean
  /** An administrator has to agree, and nobody is there. */
  readonly requiresInteractiveAuth: boolean
  readonly isDev: boolean
  readonly status: UpdatePhase
  readonly isRelaunching: boolean
  readonly hasBusyTasks: boolean
  readonly idleTimeSeconds: number
  readonly idleState: Awaited<ReturnType<ShellPower['idleState']>>
  readonly nowMs: number
  readonly lastBusyAtMs: number | null
  readonly lastResumeAtMs: number | null
  readonly idleThresholdSeconds?: number
  readonly busyQuietPeriodMs?: number
  readonly resumeCooldownMs?: number
}

/** Why the app must not restart by itself now; null when it may. */
export function getAutoRelaunchBlockReason(decision: RelaunchDecision): AutoRelaunchBlockReason | null {
  const {
    idleThresholdSeconds = AUTO_UPDATE_IDLE_THRESHOLD_SECONDS,
    busyQuietPeriodMs = AUTO_UPDATE_BUSY_QUIET_PERIOD_MS,
    resumeCooldownMs = AUTO_UPDATE_RESUME_COOLDOWN_MS,
    ...now
  } = decision
  // The end of a period lies outside it: with 300000 ms, work seen 299999 ms ago still blocks, and
  // work seen 300000 ms ago no longer does.
  const isWithin = (since: number | null, periodMs: number) => since !== null && now.nowMs - since < periodMs
  // The order decides which reason is told when several hold: with work running just after a
  // wake-up it is "busy", not "recent-resume".
  if (!now.enabled) return 'disabled'
  if (now.requiresInteractiveAuth) return 'interactive-auth'
  if (now.isDev) return 'dev'
  if (now.status !== 'ready') return 'not-ready'
  if (now.isRelaunching) return 'relaunching'
  if (now.hasBusyTasks) return 'busy'
  if (isWithin(now.lastBusyAtMs, busyQuietPeriodMs)) return 'recent-busy'
  if (isWithin(now.lastResumeAtMs, resumeCooldownMs)) return 'recent-resume'
  if (now.idleState === 'unknown') return 'screen-state-unknown'
  // Both have to speak for absence: a state other than "active", and by default at least 600 idle
  // seconds.
  if (now.idleState === 'active' || now.idleTimeSeconds < idleThresholdSeconds) return 'user-active'
  return null
}

/** What can change while somebody looks. */
type Current = Pick<RelaunchDecision, 'enabled' | 'requiresInteractiveAuth' | 'isDev' | 'status' | 'isRelaunching'>

export interface RelaunchGateOptions {
  readonly readCurrent: () => Current
  readonly isBusy: () => Promise<boolean>
  readonly power: Pick<ShellPower, 'idleState' | 'idleSeconds' | 'on'>
  readonly now: () => number
}

/** Decides when the app may restart without being asked to. */
export function createRelaunchGate({ readCurrent, isBusy, power, now }: RelaunchGateOptions) {
  let lastBusyAtMs: number | null = null
  let lastResumeAtMs: number | null = null
  const stop = power.on('resume', () => {
    lastResumeAtMs = now()
  })

  /** Answers at once where nothing that takes time could change it. */
  function quickReason({ enabled, isDev, status, isRelaunching }: Current): AutoRelaunchBlockReason | null {
    if (!enabled) return 'disabled'
    if (isDev) return 'dev'
    if (status !== 'ready') return 'not-ready'
    return isRelaunching ? 'relaunching' : null
  }

  return {
    /** `isLeaving`: the relaunch that is under way asks whether it still may. */
    async getAutoRelaunchBlockReasonForCurrentState({
      isLeaving = false,
    } = {}): Promise<AutoRelaunchBlockReason | null> {
      // The later spread wins: a relaunch under way would otherwise find itself and be told
      // "relaunching".
      const current = (): Current => ({ ...readCurrent(), ...(isLeaving && { isRelaunching: false }) })
      const quick = quickReason(current())
      if (quick) return quick
      const [idleState, idleSeconds] = await Promise.all([
        power.idleState(AUTO_UPDATE_IDLE_THRESHOLD_SECONDS),
        power.idleSeconds(),
      ])
      // Last, since work can begin at any moment.
      const hasBusyTasks = await isBusy()
      const nowMs = now()
      // Noted only by a look that gets this far, so the quiet period runs from the last look that
      // found work, not from the moment the work ended.
      if (hasBusyTasks) lastBusyAtMs = nowMs
      // A relaunch may have begun during the waits, so the owner's facts are read once more. An
      // unknown idle time counts as 0 seconds, which is below the threshold and blocks.
      return getAutoRelaunchBlockReason({
        ...current(),
        ...{ hasBusyTasks, idleState, nowMs, lastBusyAtMs, lastResumeAtMs },
        idleTimeSeconds: idleSeconds ?? 0,
      })
    },
    dispose: stop,
  }
}
