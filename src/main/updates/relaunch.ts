import { type ChildProcess, spawn } from 'node:child_process'
import os from 'node:os'
import path from 'node:path'
import type { UpdateFailure } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { Installation } from './installation'
import type { InstallPlan, UpdaterWord } from './installer'
import { REPORT_FILE } from './installer/report'
import { PREPARE_TIMEOUT_MS } from './limits'
import type { PatchKeeper } from './stagedPatch'
import type { StatusKeeper } from './status'
import { RUNTIME_MISSING, stageBundledWindowsUpdaterRuntime } from './windowsRuntime'

export interface ApplyRequest {
  /** Another one may have become ready since somebody has agreed. */
  readonly expectedVersion?: string
  /** False: it is not to be, after all. May wait as long as it likes. */
  readonly beforeRelaunch?: () => Promise<boolean>
  /** Asked again once everything is ready: that has taken a while. */
  readonly mayLeave?: () => Promise<boolean>
  /** What has to be on the disk before the updater can end this app. */
  readonly beforeSpawn?: () => Promise<void>
}

export type ApplyAnswer = { readonly status: 'relaunching' } | (UpdateFailure & { readonly status: 'failed' })

export interface RelaunchOptions {
  readonly folder: string
  readonly workersDir: string
  readonly resourcesDir: string
  readonly installation: Installation
  readonly patches: PatchKeeper
  readonly status: StatusKeeper
  /** False where the system lacks what the updater needs. */
  readonly ensurePrerequisites: () => boolean
  /** Ends the app in an orderly way, so that nothing of the user's is lost. */
  readonly quit: () => void
  readonly log: Logger
}

const failed = (errorCode: string, reason: string): ApplyAnswer => ({ status: 'failed', errorCode, reason })

/** Hands over to the updater, which starts the app again in its new version. */
export function createRelaunch(options: RelaunchOptions) {
  const { folder, workersDir, resourcesDir, installation, patches, status, ensurePrerequisites, quit, log } = options
  let isRelaunching = false

  /** What is ready is fetched anew, or found on the disk, by the next look. */
  function handleApplyFailure(reason: string): void {
    log.error(`Update apply failed (reason=${reason}), clearing patch and notifying renderer`)
    patches.forget()
    isRelaunching = false
    status.set({ status: 'error', errorCode: 'updater_spawn_failed' })
  }

  async function apply(request: ApplyRequest = {}): Promise<ApplyAnswer> {
    const { expectedVersion, beforeRelaunch, beforeSpawn, mayLeave } = request
    const findPatch = () => {
      const patch = patches.isUsable() ? patches.get() : null
      return patch && (expectedVersion ?? patch.version) === patch.version ? patch : null
    }
    if (installation.kind !== 'user' && installation.kind !== 'system') {
      return failed('manual_download', 'this installation can not change itself')
    }
    if (!findPatch()) return failed('not_ready', 'that version is not ready')
    if (isRelaunching) return failed('relaunching', 'an update is being installed already')
    if (beforeRelaunch && !(await beforeRelaunch())) return failed('given_up', 'it is not wanted any more')
    // Time may have passed.
    const patch = findPatch()
    if (!patch) return failed('not_ready', 'that version is not ready any more')
    if (isRelaunching) return failed('relaunching', 'an update is being installed already')
    if (!ensurePrerequisites()) return failed(RUNTIME_MISSING, 'Windows lacks libraries that the updater needs')
    isRelaunching = true
    patches.commit()
    try {
      const sha256 = patches.readStagedLinuxDebSha256(patch.file)
      if (!sha256) throw new Error('the package is not the one that was published')
      await beforeSpawn?.()
      const { version, file, size } = patch
      const { kind, prefix } = installation
      const updater = await prepare({
        ...{ kind, prefix, version, file, sha256, size },
        hostPid: process.pid,
        reportFile: path.join(folder, REPORT_FILE),
      })
      // What can't be told keeps the app open.
      if (mayLeave && !(await mayLeave().catch(() => false))) {
        updater.disconnect()
        isRelaunching = false
        patches.release()
        return failed('given_up', 'it is not wanted any more')
      }
      if (!updater.connected) throw new Error('the updater has ended')
      patches.incrementApplyAttempts()
      updater.send('go')
      updater.unref()
      forceQuit()
      return { status: 'relaunching' }
    } catch (error) {
      log.error(`executeRelaunch() failed: ${error instanceof Error ? error.stack : error}`)
      handleApplyFailure('relaunch_failed')
      return failed('updater_spawn_failed', errorText(error))
    }
  }

  /** The updater, once all that it needs is there and an administrator has agreed where one has to. */
  async function prepare(plan: InstallPlan): Promise<ChildProcess> {
    const env = { ...process.env }
    if (process.platform === 'win32') {
      const runtime = path.join(folder, 'runtime')
      const staged = stageBundledWindowsUpdaterRuntime(resourcesDir, runtime)
      if (staged === 'blocked') throw new Error('libraries of an earlier update can not be removed')
      if (staged === 'staged') env.PATH = `${runtime};${env.PATH ?? ''}`
    }
    const updater = spawn(process.execPath, [path.join(workersDir, 'updater.js')], {
      ...{ cwd: os.homedir(), env, detached: true },
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    })
    let timer: NodeJS.Timeout | undefined
    try {
      await new Promise<void>((resolve, reject) => {
        updater.once('error', reject)
        updater.once('exit', (code) => reject(new Error(`the updater ended too early: ${code}`)))
        updater.once('message', (word) => {
          const { kind, reason } = (isRecord(word) ? word : {}) as Partial<Extract<UpdaterWord, { kind: 'failed' }>>
          if (kind === 'failed') reject(new Error(reason))
          else resolve()
        })
        timer = setTimeout(() => reject(new Error('the updater took too long')), PREPARE_TIMEOUT_MS)
        updater.send(plan)
      })
      return updater
    } catch (error) {
      // It ends by itself when nobody listens any more.
      if (updater.connected) updater.disconnect()
      throw error
    } finally {
      clearTimeout(timer)
    }
  }

  function forceQuit(): void {
    log.info('forceQuit() — destroying windows and exiting')
    quit()
  }

  return { apply, handleApplyFailure, isRelaunching: () => isRelaunching }
}
