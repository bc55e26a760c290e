/*
 * Takes the app from the first wish to quit to the end of its process: before-quit listeners,
 * closing, will-quit listeners, exit. Each of these waits has a limit, and failures are logged
 * instead of passed on, so that the exit is reached. Signals and `quit()` share one flag, which
 * lets the sequence run once. The `exit` handler then releases what is left and starts the app
 * again if `relaunch` was called. Apart from that, second starts are kept until someone listens.
 */
import { spawn } from 'node:child_process'
import type { ShellLifecycle } from './types'

/** A listener that hangs can't keep the app from ending. */
const LISTENERS_LIMIT_MS = 15_000
/**
 * With a round of listeners before and after it, quitting takes up to about 15 + 5 + 15 = 35 s.
 */
const CLOSING_LIMIT_MS = 5_000
const SAME_SIGNAL_MS = 1_000

export interface LifecycleOptions {
  /**
   * Runs at once within `quit()`, ahead of the before-quit listeners.
   */
  readonly beforeClosing: () => void
  /** Closes the windows and whatever else the shell runs. */
  readonly close: () => Promise<void>
  /** Frees, without waiting, what would outlive the process. */
  readonly release: () => void
  readonly log: (text: string) => void
}

export interface ManagedLifecycle extends ShellLifecycle {
  secondInstance(args: readonly string[], workingDir: string): void
}

export function createLifecycle({ beforeClosing, close, release, log }: LifecycleOptions): ManagedLifecycle {
  const beforeQuit = new Set<() => void | Promise<void>>()
  const willQuit = new Set<() => void | Promise<void>>()
  const secondInstance = new Set<(args: readonly string[], workingDir: string) => void>()
  /** Starts that came before anyone listened. */
  let early: [readonly string[], string][] = []
  let quitting = false
  let relaunchArgs: readonly string[] | null = null

  // Late work isn't stopped, just no longer awaited. `work` must not reject, since that would skip
  // the remaining steps of quitting; the callers catch its errors beforehand.
  async function within(what: string, work: Promise<unknown>, limit: number) {
    let timer: NodeJS.Timeout | undefined
    const late = new Promise<void>((resolve) => {
      timer = setTimeout(() => {
        log(`${what} took longer than ${limit / 1000} s: quitting without it`)
        resolve()
      }, limit)
    })
    await Promise.race([work, late])
    clearTimeout(timer)
  }

  async function runAll(what: string, listeners: Iterable<() => void | Promise<void>>) {
    // Being async, it turns a listener's immediate throw into a rejection, which the `catch` below
    // logs while the other listeners go on. They all run side by side under one limit.
    const run = async (listener: () => void | Promise<void>) => listener()
    const all = [...listeners].map((listener) =>
      run(listener).catch((error) => log(`a ${what} listener failed: ${error instanceof Error ? error.stack : error}`)),
    )
    await within(what, Promise.all(all), LISTENERS_LIMIT_MS)
  }

  async function quitInOrder() {
    await runAll('before-quit', beforeQuit)
    const closing = close().catch((error: Error) => log(`the windows did not close: ${error.message}`))
    await within('closing the windows', closing, CLOSING_LIMIT_MS)
    await runAll('will-quit', willQuit)
    process.exit() // with the code that a failure has set
  }

  function quit() {
    if (quitting) return
    quitting = true
    beforeClosing()
    void quitInOrder()
  }

  // A later signal means that the user doesn't want to wait. Ctrl+C alone arrives several times at once: from the
  // terminal, and from the programs between it and the app.
  let firstSignal = 0
  // Measured from the first signal: one after 300 ms changes nothing, one after 1500 ms exits with
  // code 1. If `quit()` was called otherwise, the first signal still only starts this clock.
  const onSignal = () => {
    if (firstSignal && performance.now() - firstSignal > SAME_SIGNAL_MS) process.exit(1)
    firstSignal ||= performance.now()
    quit()
  }
  process.on('SIGTERM', onSignal)
  process.on('SIGINT', onSignal)
  process.on('SIGHUP', onSignal)
  process.on('exit', () => {
    // Node runs just synchronous work here. Releasing comes before the new start, so that the new
    // process doesn't find taken what this one held.
    release()
    if (relaunchArgs) {
      // `node --flag app.js a` with `relaunch(['b'])` becomes `node --flag app.js b`: Node's own
      // flags and the script stay, the arguments are replaced.
      const args = [...process.execArgv, ...process.argv.slice(1, 2), ...relaunchArgs]
      spawn(process.execPath, args, { detached: true, stdio: 'ignore' }).unref()
    }
  })

  const listen =
    <T>(listeners: Set<T>) =>
    (listener: T) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    }

  return {
    quit,
    isQuitting: () => quitting,
    exit: (code) => process.exit(code),
    // Only notes the arguments, the last call counting. The app starts again when something else
    // ends the process.
    relaunch(args = process.argv.slice(2)) {
      relaunchArgs = args
    },
    onBeforeQuit: listen(beforeQuit),
    onWillQuit: listen(willQuit),
    onSecondInstance(listener) {
      secondInstance.add(listener)
      // The first listener gets all missed starts. The queue is emptied before the calls, so that
      // no start is delivered from it twice.
      const missed = early
      early = []
      for (const [args, workingDir] of missed) listener(args, workingDir)
      return () => secondInstance.delete(listener)
    },
    secondInstance(args, workingDir) {
      // This also holds when the last listener has been removed: starts then wait for the next
      // one.
      if (secondInstance.size === 0) early.push([args, workingDir])
      for (const listener of [...secondInstance]) listener(args, workingDir)
    },
  }
}
