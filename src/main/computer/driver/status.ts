/*
 * Finds out whether the driver is installed, which version it is, whether its daemon runs and
 * which permissions it has. The steps build on each other: no command or a failing `--version`
 * ends the reading early with `installed: false`. The daemon is looked at on macOS only, and
 * before the permissions. The options decide how far a reading may go, from merely looking to
 * starting the daemon and asking afresh.
 */
import type { DriverStatus } from '@marnu/maker-shared/channels'
import { errorText } from '../../foundation/errorCode'
import { DOCTOR_TIMEOUT_MS } from '../limits'
import type { Daemon } from './daemon'
import type { PermissionProbe } from './permissions'
import { failureText, type RunProcess } from './process'

export interface StatusOptions {
  /** Starts nothing to find out. */
  readonly passivePermissionProbeOnly?: boolean
  readonly skipPermissionProbe?: boolean
  readonly forcePermissionProbe?: boolean
  readonly bypassPermissionProbeCache?: boolean
  /** It asks while all others wait. */
  readonly isForGuide?: boolean
}

interface DriverStatusOptions {
  readonly run: RunProcess
  readonly find: () => Promise<string | undefined>
  readonly daemon: Pick<Daemon, 'status' | 'tryAutostart'>
  readonly permissions: Pick<PermissionProbe, 'read'>
  readonly platform: NodeJS.Platform
  /** Somebody else asks for permissions just now. */
  readonly isProbingPaused: () => boolean
}

export type ReadDriverStatus = (options?: StatusOptions) => Promise<DriverStatus>

export function createDriverStatus(options: DriverStatusOptions): ReadDriverStatus {
  const { run, find, daemon, permissions, platform, isProbingPaused } = options

  async function readDaemon({ passivePermissionProbeOnly = false }: StatusOptions): Promise<boolean> {
    const found = await daemon.status().catch(() => ({ running: false }))
    // Starting the daemon is a side effect, so a passive reading stops here with what it found. A
    // failed status query counts as not running.
    if (found.running || passivePermissionProbeOnly) return found.running
    return Boolean(await daemon.tryAutostart())
  }

  return async (asked = {}) => {
    const command = await find()
    if (!command) return { installed: false }
    let version: string | undefined
    try {
      const answer = await run(command, ['--version'], DOCTOR_TIMEOUT_MS)
      if (answer.exitCode !== 0) {
        return { installed: false, error: failureText(answer, `${command} exited ${answer.exitCode}`) }
      }
      // Takes the first three-part number with its suffix: 'driver 1.2.3-beta.1' gives
      // '1.2.3-beta.1'. The lookbehind keeps it from starting inside a longer number, so
      // '1234567.1.2' gives none. Without a match the driver still counts as installed, just
      // without a version.
      version = /(?<!\d)\d{1,6}\.\d{1,6}\.\d{1,6}[\w.+-]{0,50}/.exec(answer.stdout)?.[0]
    } catch (error) {
      return { installed: false, error: errorText(error) }
    }
    const told = { installed: true, ...(version && { version }) }
    // Skipping wins over everything; otherwise the guide may ask even during a pause, which it may
    // have caused itself.
    const mayAsk = !asked.skipPermissionProbe && (asked.isForGuide || !isProbingPaused())
    if (platform !== 'darwin') return mayAsk ? { ...told, permissionState: await readPermissions(asked) } : told
    // Where permissions may not be asked for, the daemon is not started either.
    const daemonRunning = await readDaemon(mayAsk ? asked : { ...asked, passivePermissionProbeOnly: true })
    return { ...told, daemonRunning, ...(mayAsk && { permissionState: await readPermissions(asked) }) }
  }

  function readPermissions({ forcePermissionProbe = false, bypassPermissionProbeCache = false }: StatusOptions) {
    return permissions.read({ forceNew: forcePermissionProbe, bypassCache: bypassPermissionProbeCache })
  }
}
