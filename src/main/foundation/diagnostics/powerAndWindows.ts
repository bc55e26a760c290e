/*
 * Turns power and window events into log lines, with the length of a sleep or a freeze where its
 * beginning was seen. Each installer keeps that beginning in a variable of its own, sets it at the
 * first event and clears it at the second, and returns one function that ends its subscriptions.
 */
import type { AppWindow, ShellPower, Unsubscribe } from '../../../shell/types'
import { createLogger } from '../logger'
import { createStops } from '../stops'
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
  const stops = createStops()
  stops.add(
    power.on('suspend', () => {
      suspendedAt = now()
      log.info('system suspend')
    }),
    power.on('resume', () => {
      // The clock may have been set back meanwhile: from 4000 to 1000 would give -3000, which is
      // logged as 0.
      if (suspendedAt === undefined) log.info('system resume')
      else log.info('system resume', { sleptMs: Math.max(0, now() - suspendedAt) })
      // A second resume must not count the same sleep again.
      suspendedAt = undefined
    }),
    power.on('lock-screen', () => log.info('screen locked')),
    power.on('unlock-screen', () => log.info('screen unlocked')),
  )
  return stops.dispose
}

export function installWindowResponsivenessDiagnostics(
  window: Pick<AppWindow, 'label' | 'isAlive' | 'route' | 'on'>,
  { now = Date.now, log = createLogger('window') }: DiagnosticsOptions = {},
): Unsubscribe {
  let stuckSince: number | undefined
  const stops = createStops()
  stops.add(
    window.on('unresponsive', () => {
      if (!window.isAlive()) return
      stuckSince = now()
      log.error(`window unresponsive: label=${window.label}`)
    }),
    window.on('responsive', () => {
      // Stuck at 2000 and back at 9500 gives stuckMs=7500; without a noted beginning no length is
      // given.
      const stuck = stuckSince === undefined ? '' : ` stuckMs=${now() - stuckSince}`
      stuckSince = undefined
      log.info(`window responsive again: label=${window.label}${stuck}`)
    }),
    window.on('crashed', () => log.error(`page crashed: label=${window.label} route=${window.route()}`)),
  )
  return stops.dispose
}
