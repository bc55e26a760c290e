/*
 * Runs the driver's command that asks the user for permissions, and reports what was granted. One
 * child process at a time is kept as the current flow. `grant` begins or joins it, waits until it
 * ends or a short time is over, and then asks for a fresh status. The flow may outlive that wait,
 * since the user can take longer to answer, so a later `grant` can find it still open and `stop`
 * can end it.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import type { DriverGrant, DriverStatus } from '@marnu/maker-shared/channels'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { GRANT_SETTLE_MS } from '../limits'
import { driverEnvironment } from './process'
import type { ReadDriverStatus } from './status'

const MAX_OUTPUT_CHARS = 20_000

interface GrantOptions {
  readonly platform: NodeJS.Platform
  readonly findCommand: () => Promise<string>
  readonly readStatus: ReadDriverStatus
  readonly isProbingPaused: () => boolean
  readonly log: Logger
  readonly settleMs?: number
}

interface Flow {
  /**
   * The time of the start, used only to log how old a stopped flow is.
   */
  readonly begun: number
  readonly settled: Promise<void>
  readonly child: ChildProcess
}

export type PermissionGrant = ReturnType<typeof createPermissionGrant>

/** The driver's own way to ask the user for what macOS keeps back from programs. */
export function createPermissionGrant(options: GrantOptions) {
  const { platform, findCommand, readStatus, isProbingPaused, log, settleMs = GRANT_SETTLE_MS } = options
  let flow: Flow | undefined
  // What the flow that ended last has said. It is replaced when a child settles, not while one is
  // talking.
  let last = { stdout: '', stderr: '', error: '' }

  function begin(command: string): Flow {
    const child = spawn(command, ['permissions', 'grant'], {
      stdio: ['ignore', 'pipe', 'pipe'],
      env: driverEnvironment(),
      windowsHide: true,
    })
    const said = { stdout: '', stderr: '', error: '' }
    for (const name of ['stdout', 'stderr'] as const) {
      child[name]?.setEncoding('utf8').on('data', (text: string) => {
        // The limit is checked before adding, so the text can pass it by one chunk: 19,990
        // characters and a chunk of 50 make 20,040, and then no more is kept. The data is still
        // read, so the child does not block on a full pipe.
        if (said[name].length < MAX_OUTPUT_CHARS) said[name] += text
      })
    }
    const settled = new Promise<void>((resolve) => {
      // A command that cannot be started resolves too, with its error kept as text, so waiting for
      // `settled` never throws.
      child.once('error', (error) => {
        said.error = errorText(error)
        resolve()
      })
      child.once('close', () => resolve())
    })
    const begun: Flow = { begun: Date.now(), child, settled }
    void settled.then(() => {
      last = said
      // A flow that was stopped may have been followed by another, which must not be cleared by
      // the end of the old one.
      if (flow === begun) flow = undefined
    })
    return begun
  }

  function stop(reason: string, { expectedFlow }: { readonly expectedFlow?: Flow } = {}): void {
    // With `expectedFlow` a caller ends only the flow it waited for, not one that began since.
    if (!flow || (expectedFlow && flow !== expectedFlow)) return
    const { child, begun } = flow
    // Cleared before the child has really ended, so the next `grant` begins a flow of its own and
    // doesn't join a dying one.
    flow = undefined
    if (child.exitCode !== null || child.signalCode !== null) return
    log.info('stopping cua-driver permission grant flow', { reason, ageMs: Date.now() - begun })
    child.kill()
  }

  return {
    stop,
    async grant(known?: DriverStatus): Promise<DriverGrant> {
      const quiet = { stdout: '', stderr: '' }
      if (platform !== 'darwin') return { ok: true, ...quiet, status: await readStatus() }
      if (isProbingPaused()) {
        // While probing is paused the driver is not asked: the status the caller knows is used, or
        // one read without the probe.
        return { ok: false, ...quiet, status: known ?? (await readStatus({ skipPermissionProbe: true })) }
      }
      flow ??= begin(await findCommand())
      const begun = flow
      // The timer is not referenced, so it does not keep the process alive by itself.
      await Promise.race([begun.settled, sleep(settleMs, undefined, { ref: false })])
      // The user may have answered a moment ago, so a remembered answer could be out of date.
      const status = await readStatus({ forcePermissionProbe: true, bypassPermissionProbeCache: true })
      const ok = status.permissionState?.status === 'granted'
      if (ok) stop('permissions verified', { expectedFlow: begun })
      return { ok, stdout: last.stdout, stderr: last.stderr || last.error, status }
    },
  }
}
