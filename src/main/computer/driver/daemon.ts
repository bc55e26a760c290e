/*
 * Tells whether the driver's background process runs, and starts it when asked. A start launches
 * the app and then polls `status` until it answers as running or the time is up. Callers that come
 * during a start share its promise, and a failed start holds back further ones for a while unless
 * the caller overrides that.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Logger } from '../../foundation/types'
import {
  AUTOSTART_INTERVAL_MS,
  AUTOSTART_POLL_MS,
  AUTOSTART_WAIT_MS,
  DOCTOR_TIMEOUT_MS,
  OPEN_TIMEOUT_MS,
} from '../limits'
import type { RunProcess } from './process'

export interface DaemonStatus {
  readonly running: boolean
  readonly pid?: number
}

interface DaemonOptions {
  readonly run: RunProcess
  readonly findCommand: () => Promise<string>
  readonly log: Logger
  readonly now?: () => number
  readonly wait?: (ms: number) => Promise<unknown>
}

export type Daemon = ReturnType<typeof createDaemon>

/** On macOS the driver's own app works in the background, since only that holds the system's permissions. */
export function createDaemon({ run, findCommand, log, now = Date.now, wait = sleep }: DaemonOptions) {
  let starting: Promise<DaemonStatus | null> | undefined
  let lastAttempt = 0

  async function status(): Promise<DaemonStatus> {
    const { stdout, exitCode } = await run(await findCommand(), ['status'], DOCTOR_TIMEOUT_MS)
    // The command may end with 0 and still say "not running", so both are looked at.
    const running = exitCode === 0 && !/not running/i.test(stdout)
    // From "running (pid 42)" this takes 42. Without a match it is NaN, which fails `pid > 0`, and
    // the pid is left out.
    const pid = Number(/pid\D{0,5}(\d+)/i.exec(stdout)?.[1])
    return { running, ...(running && pid > 0 && { pid }) }
  }

  async function startOnce(): Promise<DaemonStatus | null> {
    const args = ['-n', '-g', '-a', 'CuaDriver', '--args', 'serve', '--no-permissions-gate']
    const { exitCode } = await run('open', args, OPEN_TIMEOUT_MS)
    if (exitCode !== 0) return null
    // The wait is the loop's own step, so `continue` waits too. An exit code of 0 from `open`
    // tells only that the launch was accepted.
    for (const until = now() + AUTOSTART_WAIT_MS; now() < until; await wait(AUTOSTART_POLL_MS)) {
      const found = await status()
      if (!found.running) continue
      log.info('cua-driver daemon autostarted for permission probe', { pid: found.pid })
      return found
    }
    log.warn('cua-driver daemon autostart launched but daemon did not come up in time')
    return null
  }

  return {
    status,
    /** Null: it doesn't run, or was tried only a moment ago. */
    tryAutostart({ ignoreThrottle = false } = {}): Promise<DaemonStatus | null> {
      if (starting) return starting
      // Zero stands for no attempt that counts, so the first call is never held back.
      if (!ignoreThrottle && lastAttempt && now() - lastAttempt < AUTOSTART_INTERVAL_MS) return Promise.resolve(null)
      lastAttempt = now()
      starting = startOnce()
        .catch(() => null)
        .then((found) => {
          // After a success the throttle is lifted, so a daemon that stops later can be started
          // again at once. After a failure the time of the attempt stays.
          if (found) lastAttempt = 0
          starting = undefined
          return found
        })
      return starting
    },
  }
}
