import { type SpawnOptions, spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { errorText } from '../errorCode'
import type { Logger } from '../types'

const MAX_SPAWN_ATTEMPTS = 3

/** Ends the given process when it still runs after the given time, and itself as soon as that process is gone. */
const SCRIPT = `const [pid, graceMs] = process.argv.slice(2).map(Number)
const end = Date.now() + graceMs
setInterval(() => {
  try {
    process.kill(pid, Date.now() < end ? 0 : 'SIGKILL')
  } catch {
    process.exit()
  }
}, 250)
`

/** The part of a child process that tells whether it could be started at all. */
export interface WatchdogProcess {
  once(event: 'error', listener: (error: Error) => void): unknown
  unref(): void
}

export interface WatchdogOptions {
  readonly platform: NodeJS.Platform
  readonly tempDir: string
  readonly log: Logger
  readonly start?: (file: string, args: string[], options: SpawnOptions) => WatchdogProcess
}

/** On Windows a process that hangs while it quits is ended from outside. Elsewhere the system does that by itself. */
export function createQuitWatchdog({ platform, tempDir, log, start = spawn }: WatchdogOptions) {
  let script: string | undefined

  function prepareScript(): string {
    if (script && fs.existsSync(script)) return script
    script = path.join(fs.mkdtempSync(path.join(tempDir, 'marnu-wd-')), 'watchdog.cjs')
    fs.writeFileSync(script, SCRIPT)
    return script
  }

  return {
    arm(graceMs: number): void {
      if (platform !== 'win32') return
      let attempts = 0
      const tryToStart = () => {
        attempts++
        try {
          const args = [prepareScript(), String(process.pid), String(graceMs)]
          const child = start(process.execPath, args, { detached: true, stdio: 'ignore', windowsHide: true })
          child.once('error', noteFailure)
          child.unref()
        } catch (error) {
          noteFailure(error)
        }
      }
      const noteFailure = (error: unknown) => {
        const fields = { error: errorText(error) }
        if (attempts < MAX_SPAWN_ATTEMPTS) {
          log.warn('shutdown hard-kill watchdog process failed to start (retrying)', fields)
          tryToStart()
          return
        }
        log.error(
          `shutdown hard-kill watchdog UNAVAILABLE after ${attempts} spawn attempts — external kill backstop ABSENT for this shutdown (continuing without it)`,
          fields,
        )
      }
      tryToStart()
    },
  }
}
