/*
 * Starts the crash reporter, reads the markers of earlier runs, then writes this run's own and
 * keeps it fresh with a heartbeat and an exit listener. The store does the file work; the state
 * here is the reports, the timer and whether it was disposed. The dump scan comes last, as it
 * needs the verdict on the earlier runs. Failures on the way become warnings.
 */
import path from 'node:path'
import { createLogger } from '../logger'
import type { Logger } from '../types'
import { logCrashDumpScan } from './crashDumps'
import { startCrashReporter } from './crashReporter'
import { isAbnormalEnd, type PreviousRunReport, RunMarkerStore } from './runMarkers'

export { scanCrashDumps } from './crashDumps'
export { installPowerEventDiagnostics, installWindowResponsivenessDiagnostics } from './powerAndWindows'
export type { PreviousRunReport } from './runMarkers'

/**
 * So the last sign of life of a run that vanished can be about a minute older than its end.
 */
const HEARTBEAT_MS = 60_000

export interface StartupDiagnosticsOptions {
  readonly userDataDir: string
  readonly appVersion: string
  readonly crashDumpsDir: () => string
  readonly log?: Logger
}

export interface StartupDiagnostics {
  /** Settles when earlier runs have been looked at; the start need not wait for it. It never fails. */
  readonly ready: Promise<void>
  /**
   * Empty until the earlier runs have been looked at.
   */
  getPreviousRunReports(): readonly PreviousRunReport[]
  noteShutdownBegin(reason: string): void
  noteQuitDisposersCompleted(): void
  dispose(): void
}

/** Tells from what earlier runs left how they ended, and leaves the same trail for the next start. */
export function initStartupDiagnostics(options: StartupDiagnosticsOptions): StartupDiagnostics {
  const log = options.log ?? createLogger('startup-diagnostics')
  const store = new RunMarkerStore({
    directory: path.join(options.userDataDir, 'diagnostics', 'run-markers'),
    appVersion: options.appVersion,
  })
  let reports: readonly PreviousRunReport[] = []
  let timer: NodeJS.Timeout | undefined
  let disposed = false

  /** No fault of the diagnostics may stop the host. */
  const attempt = (step: () => void) => {
    try {
      // Catches only what is thrown at once, so a step must be synchronous, as the store's writing
      // methods are.
      step()
    } catch (error) {
      log.warn('run marker could not be written (non-fatal)', error)
    }
  }
  // Exit listeners get no time for asynchronous work, so the marker is written synchronously. It
  // has a name because dispose must take off the same function.
  const onExit = (code: number) => attempt(() => store.markExited(code))

  async function start(): Promise<void> {
    let leavesDumps = false
    try {
      leavesDumps = startCrashReporter(options.crashDumpsDir())
      if (leavesDumps) log.info(`crashReporter started (local-only), dumps dir: ${options.crashDumpsDir()}`)
      else log.info(`no crashReporter: Node ${process.version} would write the environment into its reports`)
    } catch (error) {
      log.warn('crashReporter.start failed (non-fatal)', error)
    }
    try {
      // Kept before begin(), so that they remain available when the own marker can't be written.
      reports = await store.analyzePreviousRuns()
      for (const report of reports) logReport(report, log)
      await store.begin()
      // dispose() may have come during the waits, when there was no timer to clear; going on would
      // set up one that nobody stops.
      if (disposed) return
      timer = setInterval(() => attempt(() => store.heartbeat()), HEARTBEAT_MS).unref()
      process.once('exit', onExit)
      const abnormal = reports.some(({ kind }) => isAbnormalEnd(kind))
      await logCrashDumpScan({ abnormal, leavesDumps }, options.crashDumpsDir, log)
    } catch (error) {
      log.warn('startup diagnostics init failed (non-fatal)', error)
    }
  }

  // start() runs up to its first await before this returns, so the attempt to start the crash
  // reporter is over by then.
  return {
    ready: start(),
    getPreviousRunReports: () => reports,
    noteShutdownBegin: (reason) => attempt(() => store.noteShutdownBegin(reason)),
    noteQuitDisposersCompleted: () => attempt(() => store.noteQuitDisposersCompleted()),
    dispose() {
      disposed = true
      clearInterval(timer)
      process.off('exit', onExit)
    },
  }
}

function logReport({ kind, marker }: PreviousRunReport, log: Logger): void {
  const { pid, appVersion, shutdown, exit } = marker
  const lastSeen = new Date(marker.heartbeatAt).toISOString()
  const fields = { pid, appVersion, lastSeen, ...(shutdown ? { shutdown } : {}), ...(exit ? { exit } : {}) }
  if (isAbnormalEnd(kind)) log.warn(`[exit-diagnosis] an earlier run ended abnormally: ${kind}`, fields)
  else log.info('the previous run ended cleanly', fields)
}
