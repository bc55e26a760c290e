import type { AppWindow, ShellPower, Unsubscribe } from '../../../shell/types'
import { createLogger } from '../logger'
import type { Logger } from '../types'

interface DiagnosticsOptions {
  readonly now?: () => number
  readonly log?: Logger
}

export function installPowerEventDiagnostics(
  power: Pick<ShellPower, 'on'>,
  { now = Date.now, log = createLogger('power') }: DiagnosticsOptions = {},
): Unsubscribe {
  let suspendedAt: number | undefined
  return all(
    power.on('suspend', () => {
      suspendedAt = now()
      log.info('system suspend')
    }),
    power.on('resume', () => {
      if (suspendedAt === undefined) log.info('system resume')
      else log.info('system resume', { sleptMs: Math.max(0, now() - suspendedAt) })
      suspendedAt = undefined
    }),
    power.on('lock-screen', () => log.info('screen locked')),
    power.on('unlock-screen', () => log.info('screen unlocked')),
  )
}

export function installWindowResponsivenessDiagnostics(
  window: Pick<AppWindow, 'label' | 'isAlive' | 'on'>,
  { now = Date.now, log = createLogger('window') }: DiagnosticsOptions = {},
): Unsubscribe {
  let stuckSince: number | undefined
  return all(
    window.on('unresponsive', () => {
      if (!window.isAlive()) return
      stuckSince = now()
      log.error(`window unresponsive: label=${window.label}`)
    }),
    window.on('responsive', () => {
      const stuck = stuckSince === undefined ? '' : ` stuckMs=${now() - stuckSince}`
      stuckSince = undefined
      log.info(`window responsive again: label=${window.label}${stuck}`)
    }),
  )
}

export interface VoiceRelease {
  readonly reason: 'system_suspend' | 'screen_locked'
}

/** Nobody speaks to a sleeping or locked computer: the microphone and the held shortcut are let go. */
export function installVoiceInputPowerRelease(
  power: Pick<ShellPower, 'on'>,
  broadcast: (release: VoiceRelease) => void,
  { releaseShortcut, log = createLogger('voice-input') }: { releaseShortcut?: () => void; log?: Logger } = {},
): Unsubscribe {
  const release = (reason: VoiceRelease['reason']) => () => {
    log.debug('voice input keep-alive release broadcast', { reason })
    releaseShortcut?.()
    broadcast({ reason })
  }
  return all(power.on('suspend', release('system_suspend')), power.on('lock-screen', release('screen_locked')))
}

export type RenderWatchdogContext = { readonly windowId: number } & (
  | { readonly nativeStateUnavailable: true }
  | {
      readonly nativeObservedAt: number
      readonly rendererPid: number | null
      /** Pages are never slowed down in the background. */
      readonly backgroundThrottling: false
      readonly nativeMinimized: boolean
    }
)

/** What the host knows about a page whose pictures have stopped. */
export function getRenderWatchdogContext(
  window: Pick<AppWindow, 'id' | 'isAlive' | 'isMinimized' | 'pageProcessId'>,
  now = Date.now(),
): RenderWatchdogContext {
  const { id: windowId } = window
  if (!window.isAlive()) return { windowId, nativeStateUnavailable: true }
  return {
    windowId,
    nativeObservedAt: now,
    rendererPid: window.pageProcessId,
    backgroundThrottling: false,
    nativeMinimized: window.isMinimized(),
  }
}

function all(...stops: readonly Unsubscribe[]): Unsubscribe {
  return () => {
    for (const stop of stops) stop()
  }
}
