/*
 * Installs one version of the driver by fetching its installer script, verifying it and running it
 * as a child process. The returned function first clears a dead installer's lock, then calls
 * `runInstallCommand`, which runs nothing before `fetchInstaller` has returned verified bytes.
 * `runWhileActive` watches the child and ends its process group once it idles or takes too long.
 * Afterwards the driver's status is read anew, and only exit code 0 together with an installed
 * driver counts as success. Other outcomes reach the caller as a rejected promise.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { endProcessGroup, isProcessRunning } from '@marnu/host-files/processes'
import type { DriverStatus } from '@marnu/maker-shared/channels'
import { timeLimit } from '../../foundation/timeLimit'
import type { Logger } from '../../foundation/types'
import { driverEnvironment, failureText, type ProcessResult, type RunProcess } from '../driver/process'
import type { ReadDriverStatus } from '../driver/status'
import { ComputerDriverError } from '../types'
import { clearStaleCuaInstallLock } from './lock'
import { sampleInstallProcessTree } from './processTree'
import { REPOSITORY, tagOf } from './release'

const FETCH_TIMEOUT_MS = 60_000
const MAX_INSTALLER_BYTES = 4 * 1024 * 1024
const MAX_OUTPUT_CHARS = 200_000
const HARD_TIMEOUT_MS = 30 * 60_000
const POLL_MS = 5_000
/** Windows doesn't tell whether an installer still works. */
const IDLE_TIMEOUT_MS = process.platform === 'win32' ? 15 * 60_000 : 3 * 60_000
/** Else it changes the user's PATH, and connects agents with the driver by itself. */
const FLAGS = ['--no-modify-path', '--no-connect', '--no-test']

type OnSpawn = (child: ChildProcess) => void

export interface InstallerOptions {
  readonly fetch: typeof globalThis.fetch
  readonly resolveProxy: (address: string) => Promise<string | null>
  readonly run: RunProcess
  readonly readStatus: ReadDriverStatus
  /** Files that come with the app. */
  readonly readResource: (name: string) => Promise<string>
  readonly log: Logger
  readonly home?: string
  readonly idleMs?: number
  readonly pollMs?: number
}

export interface InstallResult {
  readonly ok: true
  readonly stdout: string
  readonly stderr: string
  readonly status: DriverStatus
}

export type InstallDriver = (version: string, onSpawn?: OnSpawn) => Promise<InstallResult>

/** Runs the installer that the driver's makers publish, once it is sure that it is theirs. */
export function createInstaller(options: InstallerOptions): InstallDriver {
  const { fetch, resolveProxy, run, readStatus, readResource, log, home = os.homedir() } = options
  const isWindows = process.platform === 'win32'
  const name = isWindows ? '_install-rust.ps1' : '_install-rust.sh'

  async function read(version: string, file: string): Promise<Buffer> {
    const address = `https://github.com/${REPOSITORY}/releases/download/${tagOf(version)}/${file}`
    const response = await fetch(address, { signal: timeLimit(FETCH_TIMEOUT_MS) })
    if (!response.ok) throw new ComputerDriverError(`${file} could not be fetched (HTTP ${response.status})`)
    const bytes = Buffer.from(await response.arrayBuffer())
    if (bytes.length > MAX_INSTALLER_BYTES) throw new ComputerDriverError(`${file} is larger than it should be`)
    return bytes
  }

  async function fetchInstaller(version: string): Promise<Buffer> {
    const files = [name, 'SHA256SUMS', `${name}.sigstore.json`]
    // `Promise.all` keeps the order of `files`, which the cast to three buffers relies on. One
    // failed fetch rejects the whole, so nothing is installed without the digests and the
    // signature bundle.
    const [bytes, sums, bundle] = (await Promise.all(files.map((file) => read(version, file)))) as [
      Buffer,
      Buffer,
      Buffer,
    ]
    const { verifyPublishedFile } = await import('./signature')
    const root = JSON.parse(await readResource('sigstoreRoot.json'))
    // It throws on a mismatch, so the bytes are returned only after the check. This same buffer is
    // later written to disk, not a second download.
    verifyPublishedFile({ name, bytes, version, sums: sums.toString(), bundle: bundle.toString() }, root)
    return bytes
  }

  async function runInstallCommand(version: string, onSpawn?: OnSpawn): Promise<ProcessResult> {
    const bytes = await fetchInstaller(version)
    const folder = await fs.mkdtemp(path.join(os.tmpdir(), 'marnu-driver-'))
    try {
      const script = path.join(folder, name)
      await fs.writeFile(script, bytes, { mode: 0o700 })
      if (!isWindows)
        await fs.writeFile(path.join(folder, '_install-common.sh'), await readResource('installerCommon.sh'))
      const proxy = isWindows ? null : await resolveProxy(`https://github.com/${REPOSITORY}`)
      // Later entries win: the proxy and the version replace values of the same name from
      // `driverEnvironment`. A null proxy spreads to nothing and leaves those values alone.
      const env = {
        ...driverEnvironment(),
        ...(proxy && { HTTPS_PROXY: proxy, https_proxy: proxy, HTTP_PROXY: proxy, http_proxy: proxy }),
        CUA_DRIVER_RS_VERSION: version,
      }
      const [command, args] = isWindows
        ? ['powershell.exe', ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-File', script, ...FLAGS]]
        : ['/bin/bash', [script, ...FLAGS]]
      // The `await` matters: without it `finally` would delete the folder while the script still
      // runs.
      return await runWhileActive(command, args, env, onSpawn)
    } finally {
      await fs.rm(folder, { recursive: true, force: true })
    }
  }

  /** Ends it when nothing happens any more. */
  function runWhileActive(command: string, args: string[], env: NodeJS.ProcessEnv, onSpawn?: OnSpawn) {
    const { idleMs = IDLE_TIMEOUT_MS, pollMs = POLL_MS } = options
    return new Promise<ProcessResult>((resolve, reject) => {
      // Outside Windows the child is detached and leads a process group of its own, so its pid is
      // also the group id by which the sampling finds its helpers and the kill reaches them.
      const child = spawn(command, args, {
        env,
        stdio: ['ignore', 'pipe', 'pipe'],
        detached: !isWindows,
        windowsHide: true,
      })
      const begun = Date.now()
      let lastActive = begun
      let lastSample: string | null = null
      const said = { stdout: '', stderr: '' }
      for (const stream of ['stdout', 'stderr'] as const) {
        child[stream].setEncoding('utf8').on('data', (text: string) => {
          lastActive = Date.now()
          // The cap is checked before appending, so the last chunk may go past it. Later text is
          // dropped but still read, which keeps the pipe from filling up, and it still counts as
          // activity.
          if (said[stream].length < MAX_OUTPUT_CHARS) said[stream] += text
        })
      }
      const watch = setInterval(async () => {
        // A changed sample counts as work even when the script prints nothing. A sample that stays
        // null, as on Windows, leaves output as the only sign of life.
        const sample = child.pid ? await sampleInstallProcessTree(child.pid, run) : null
        if (sample !== lastSample) lastActive = Date.now()
        lastSample = sample
        // With the defaults outside Windows, a child that has been inactive since minute 2 is
        // ended at the first poll after minute 5. One that keeps working is ended at the first
        // poll from minute 30 on.
        const isIdle = Date.now() - lastActive > idleMs
        if (!isIdle && Date.now() - begun < HARD_TIMEOUT_MS) return
        if (child.pid) endProcessGroup(child.pid, 'SIGKILL')
        finish(() =>
          reject(new ComputerDriverError(`the installer ${isIdle ? 'did nothing any more' : 'took too long'}`)),
        )
      }, pollMs)
      // Stops the polling before settling. A promise settles only once, so the `close` that
      // follows a kill changes nothing.
      const finish = (tell: () => void) => {
        clearInterval(watch)
        tell()
      }
      child.once('error', (error) => finish(() => reject(error)))
      // `close` comes after both output streams have ended, unlike `exit`, so `said` is complete
      // here.
      child.once('close', (exitCode) => finish(() => resolve({ ...said, exitCode })))
      onSpawn?.(child)
    })
  }

  return async (version, onSpawn) => {
    await clearStaleCuaInstallLock(path.join(home, '.cua-driver/packages/.install.lock.d'), isProcessRunning, log)
    const result = await runInstallCommand(version, onSpawn)
    const status = await readStatus({ bypassPermissionProbeCache: true })
    if (result.exitCode === 0 && status.installed) {
      return { ok: true, stdout: result.stdout, stderr: result.stderr, status }
    }
    log.warn('cua-driver install did not complete cleanly', {
      exitCode: result.exitCode,
      installed: status.installed,
      version: status.version,
      error: status.error,
    })
    throw new ComputerDriverError(failureText(result, `cua-driver installer exited ${result.exitCode}`))
  }
}
