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
  window: Pick<AppWindow, 'label' | 'isAlive' | 'route' | 'on'>,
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
    window.on('crashed', () => log.error(`page crashed: label=${window.label} route=${window.route()}`)),
  )
}

function all(...stops: readonly Unsubscribe[]): Unsubscribe {
  return () => {
    for (const stop of stops) stop()
  }
}
