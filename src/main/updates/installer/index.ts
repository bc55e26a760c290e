import { spawn } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isProcessRunning } from '@marnu/host-files/processes'
import { errorText } from '../../foundation/errorCode'
import { withCrossProcessLock } from '../../foundation/locks'
import { isPublishedPackage, type PackageDigest } from './packageDigest'
import { addRelease, removeOldReleases, switchRelease } from './releaseFolders'
import { notInstalled } from './report'
import { prepareSystemPackage } from './systemPackage'

/** What the updater is to do. It outlives the app that has started it. */
export interface InstallPlan extends PackageDigest {
  readonly kind: 'user' | 'system'
  readonly prefix: string
  readonly version: string
  readonly file: string
  /** Of the app that makes way. */
  readonly hostPid: number
  /** Tells later what has happened. */
  readonly reportFile: string
}

/** What the updater says to the app. It goes on when the app answers "go", and ends when the app is gone before. */
export type UpdaterWord = { readonly kind: 'ready' } | { readonly kind: 'failed'; readonly reason: string }

interface Host {
  tell(word: UpdaterWord): void
  /** False: it has changed its mind, or is gone. */
  readonly hasGone: () => Promise<boolean>
}

const HOST_END_MS = 60_000

/** Gets the new version ready while the app still runs, and puts it in force and starts it once that has ended. */
export async function runInstaller(plan: InstallPlan, host: Host): Promise<void> {
  const note = (text: string) =>
    fs.appendFileSync(plan.reportFile, `${new Date().toISOString()} ${plan.version} ${text}\n`)
  fs.rmSync(plan.reportFile, { force: true })
  try {
    await (plan.kind === 'user' ? installForUser : installForSystem)(plan, host, note)
  } catch (error) {
    note(`failed: ${errorText(error)}`)
    host.tell({ kind: 'failed', reason: errorText(error) })
  }
}

type Note = (text: string) => void

async function installForUser(plan: InstallPlan, host: Host, note: Note): Promise<void> {
  const { prefix, version, file } = plan
  const lock = path.join(prefix, '.install.lock')
  await withCrossProcessLock(lock, { label: 'installation' }, async ({ held }) => {
    if (!held) throw new Error('another update is under way')
    if (!(await isPublishedPackage(file, plan))) throw new Error('the package is not the one that was published')
    await addRelease(prefix, version, file)
    if (!(await mayGoOn(plan, host, note))) return
    try {
      switchRelease(prefix, version)
      note('installed')
    } catch (error) {
      note(notInstalled(errorText(error)))
    }
    // In the old version, if need be: the user had one open.
    startApp(plan)
    await removeOldReleases(prefix).catch((error) => note(`old versions stay: ${errorText(error)}`))
  })
}

async function installForSystem(plan: InstallPlan, host: Host, note: Note): Promise<void> {
  const installation = await prepareSystemPackage(plan.file, plan)
  if (!(await mayGoOn(plan, host, note))) return installation.abandon()
  const fault = await installation.install()
  note(fault === null ? 'installed' : notInstalled(fault))
  startApp(plan)
}

async function mayGoOn({ hostPid }: InstallPlan, host: Host, note: Note): Promise<boolean> {
  host.tell({ kind: 'ready' })
  if (!(await host.hasGone())) {
    note('given up: the app no longer wants it')
    return false
  }
  for (const deadline = Date.now() + HOST_END_MS; isProcessRunning(hostPid); await sleep(100)) {
    if (Date.now() < deadline) continue
    note(notInstalled('the app did not end'))
    return false
  }
  return true
}

/** Without what its last start was to open: the user has seen that long ago. */
function startApp({ prefix }: InstallPlan): void {
  const release = fs.realpathSync(path.join(prefix, 'current'))
  const node = path.join(release, process.platform === 'win32' ? 'node.exe' : 'node')
  spawn(node, [path.join(release, 'dist/main/start.js')], {
    cwd: os.homedir(),
    detached: true,
    stdio: 'ignore',
  }).unref()
}
