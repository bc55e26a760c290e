/*
 * Runs the built updater as a child process against small packages and installations in a
 * temporary folder, then looks at what is left on disk. A test builds a package, spreads its file,
 * size and digest into a plan, and sends that plan to a new updater together with the pid of a
 * waiting process. The updater's first message says whether it got ready. "go" and the end of the
 * waiting process let it carry on to the switch and the start. The tests then read the "current"
 * link, the report and the file "started".
 */
import { type ChildProcess, execFileSync, fork } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { buildWorkers } from '../../localDb/testing/workers'
import { silentLogger } from '../../sessions/records.testing'
import { checkDebianManagedInstallation, findLinuxUserInstallation } from '../installation/linuxInstallation'
import type { InstallPlan } from './index'
import { takeInstallFault } from './report'

const workers = await buildWorkers('src/workers/updater.ts')
const FILES = 400
/**
 * The system test changes PATH and DPKG_ADMINDIR, which forked updaters inherit, so this copy is
 * put back after each test.
 */
const env = { ...process.env }
let folder: string
beforeEach(() => {
  // The real path is needed because findLinuxUserInstallation derives its prefix from a resolved
  // path. With a temporary folder reached through a link, the comparison of prefixes would fail.
  folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'installer-test-')))
})
afterEach(() => {
  process.env = { ...env }
  fs.rmSync(folder, { recursive: true, force: true })
})

/** As a release is laid out, with a "node" that only notes that it was started. */
function makeRelease(prefix: string, version: string): void {
  const release = path.join(prefix, 'releases', version)
  fs.mkdirSync(path.join(release, 'dist/main'), { recursive: true })
  fs.writeFileSync(path.join(release, 'package.json'), JSON.stringify({ version }))
  fs.writeFileSync(path.join(release, 'node'), `#!/bin/sh\necho "${version} $*" >> "${folder}/started"\n`, {
    mode: 0o755,
  })
  for (const name of ['Marnu', 'dist/main/start.js']) fs.writeFileSync(path.join(release, name), version)
  // For "1.0.0" each of these files has 5 × 999 = 4995 bytes, so versionIn notices a file that is
  // missing or cut short.
  for (let index = 0; index < FILES; index++) fs.writeFileSync(path.join(release, `dist/${index}`), version.repeat(999))
}

function makePackage(version: string): { file: string; size: number; sha256: string } {
  const work = path.join(folder, `package-${version}`)
  makeRelease(path.join(work, 'opt/marnu'), version)
  fs.symlinkSync(`releases/${version}`, path.join(work, 'opt/marnu/current'))
  fs.mkdirSync(path.join(work, 'DEBIAN'))
  const control = [
    'Package: marnu',
    `Version: ${version}`,
    'Architecture: all',
    'Maintainer: M <m@m>',
    'Description: M',
    '',
  ]
  fs.writeFileSync(path.join(work, 'DEBIAN/control'), control.join('\n'))
  const file = path.join(folder, `${version}.deb`)
  execFileSync('dpkg-deb', ['--root-owner-group', '-Zgzip', '-z1', '--build', work, file])
  fs.rmSync(work, { recursive: true })
  const bytes = fs.readFileSync(file)
  return { file, size: bytes.length, sha256: createHash('sha256').update(bytes).digest('hex') }
}

function makeInstallation(version: string): string {
  const prefix = path.join(folder, 'home/marnu')
  makeRelease(prefix, version)
  fs.symlinkSync(`releases/${version}`, path.join(prefix, 'current'))
  fs.writeFileSync(path.join(prefix, '.marnu-user-install'), 'marnu-user-install-v1:global\n')
  return prefix
}

/** The app that makes way is a process that only waits. */
async function beginUpdate(plan: Omit<InstallPlan, 'hostPid' | 'reportFile'>) {
  // Node receives this as "-e" and a script. The empty execArgv keeps the flags of the test
  // runner's own process away from it.
  const host = fork('-e', ['setInterval(() => {}, 1e6)'], { execArgv: [], stdio: 'ignore' })
  const updater = fork(path.join(workers, 'updater.js'), { stdio: 'ignore' })
  const ended = once(updater, 'exit')
  updater.send({ ...plan, hostPid: host.pid, reportFile: path.join(folder, 'report') })
  return { host, updater, ended }
}

/**
 * Returns only the first word. What goes wrong after "go" is found in the report instead. The
 * waiting process is killed whatever the word was, since mayGoOn would otherwise poll for up to 60
 * seconds.
 */
async function finish({
  host,
  updater,
  ended,
}: {
  host: ChildProcess
  updater: ChildProcess
  ended: Promise<unknown>
}) {
  const [word] = await once(updater, 'message')
  if (word.kind === 'ready') updater.send('go')
  host.kill('SIGKILL')
  await ended
  return word
}

const started = () => (fs.existsSync(`${folder}/started`) ? fs.readFileSync(`${folder}/started`, 'utf8') : '')

/** What a start would find. */
function versionIn(prefix: string): string {
  const release = fs.realpathSync(path.join(prefix, 'current'))
  const { version } = JSON.parse(fs.readFileSync(path.join(release, 'package.json'), 'utf8'))
  for (let index = 0; index < FILES; index++) {
    expect(fs.statSync(path.join(release, `dist/${index}`)).size).toBe(version.length * 999)
  }
  expect(fs.existsSync(path.join(release, 'dist/main/start.js'))).toBe(true)
  return version
}

test('wherever an update is cut off, the next start finds one whole version', { timeout: 60_000 }, async () => {
  const prefix = makeInstallation('1.0.0')
  const next = makePackage('1.1.0')
  const plan = { kind: 'user', prefix, version: '1.1.0', ...next } as const
  // Eleven rounds, cut off after 200 to 1200 ms, share one prefix, so each has to cope with what
  // the killed one before it left behind. Either version is right, depending on whether the switch
  // was reached.
  for (let delay = 200; delay < 1300; delay += 100) {
    const { host, updater, ended } = await beginUpdate(plan)
    updater.once('message', () => {
      updater.send('go')
      host.kill('SIGKILL')
    })
    await sleep(delay)
    updater.kill('SIGKILL')
    await ended
    // A round cut off before the updater's first message has not yet ended its waiting process.
    host.kill('SIGKILL')
    expect(['1.0.0', '1.1.0']).toContain(versionIn(prefix))
  }
  // Earlier rounds may have got as far as starting the app. Without this, the pattern below, which
  // allows exactly one line, could not match.
  fs.rmSync(path.join(folder, 'started'), { force: true })
  expect(await finish(await beginUpdate(plan))).toEqual({ kind: 'ready' })
  expect(versionIn(prefix)).toBe('1.1.0')
  // The app is started detached and nobody waits for it, so its line may appear after the updater
  // has ended.
  await vi.waitFor(() => expect(started()).toMatch(/^1\.1\.0 .*releases\/1\.1\.0\/dist\/main\/start\.js\n$/))
  expect(findLinuxUserInstallation(path.join(prefix, 'current/Marnu'), folder, process.getuid?.() ?? 0)).toMatchObject({
    prefix,
    current: 'releases/1.1.0',
  })

  // The version before stays, and those before that go.
  await finish(await beginUpdate({ ...plan, version: '1.2.0', ...makePackage('1.2.0') }))
  expect(fs.readdirSync(path.join(prefix, 'releases')).sort()).toEqual(['1.1.0', '1.2.0'])
  expect(fs.readlinkSync(path.join(prefix, 'previous'))).toBe('releases/1.1.0')
})

test('another package, and an app that stays, change nothing', async () => {
  const prefix = makeInstallation('1.0.0')
  const next = makePackage('1.1.0')
  const plan = { kind: 'user', prefix, version: '1.1.0', ...next } as const
  const forged = await finish(await beginUpdate({ ...plan, sha256: 'a'.repeat(64) }))
  expect(forged).toMatchObject({ kind: 'failed', reason: expect.stringContaining('not the one') })
  // Here the digest fits the file, but the package holds releases/1.1.0 and not 1.9.0. The failure
  // has to come before "ready".
  const mislabelled = await finish(await beginUpdate({ ...plan, version: '1.9.0' }))
  expect(mislabelled).toMatchObject({ kind: 'failed' })
  const { host, updater, ended } = await beginUpdate(plan)
  await once(updater, 'message')
  // Closing the channel without a "go" counts as the app being gone. The waiting process lives on
  // until the updater has ended, so its end can't be what decides.
  updater.disconnect()
  await ended
  host.kill('SIGKILL')
  expect([versionIn(prefix), started()]).toEqual(['1.0.0', ''])
})

test("the system's own installation is replaced by its package manager, once an administrator agrees", async () => {
  const root = path.join(folder, 'root')
  const admin = path.join(root, 'var/lib/dpkg')
  for (const place of ['info', 'updates', 'triggers']) fs.mkdirSync(path.join(admin, place), { recursive: true })
  for (const file of ['status', 'available']) fs.writeFileSync(path.join(admin, file), '')
  const bin = path.join(folder, 'bin')
  const dpkg = ['/usr/bin/dpkg', `--root=${root}`, '--force-not-root', '--force-depends']
  const program = (name: string, ...lines: string[]) =>
    fs.writeFileSync(path.join(bin, name), `#!/bin/sh\n${lines.join('\n')}\n`, { mode: 0o755 })
  fs.mkdirSync(bin)
  // The absolute path in this script matters: the folder comes first in PATH, so a plain "dpkg"
  // would call the script itself again without end.
  program('dpkg', `exec ${dpkg.join(' ')} "$@"`)
  program('pkexec', `[ -e "${folder}/refused" ] && { echo "Request dismissed" >&2; exit 126; }`, 'exec "$@"')
  process.env.PATH = `${bin}:${process.env.PATH}`
  // The ownership check calls dpkg-query by its absolute path, past the scripts in PATH. Only this
  // variable leads it to the test's database.
  process.env.DPKG_ADMINDIR = admin
  execFileSync('dpkg', ['--install', makePackage('1.0.0').file], { stdio: 'ignore' })
  // The database records paths as seen from inside the root, hence no temporary folder in front.
  // The prefix further down does need it, because the updater opens those files directly.
  const executable = '/opt/marnu/releases/1.0.0/Marnu'
  expect(await checkDebianManagedInstallation(executable)).toEqual({ status: 'managed' })
  // A folder of the package counts as managed too: in "marnu: /opt/marnu/releases" the owner has 5
  // characters, and what follows from position 7 equals the path asked for.
  for (const other of [`${executable}x`, '/opt/marnu/releases']) {
    const ownership = await checkDebianManagedInstallation(other)
    expect([other, ownership.status]).toEqual([other, other.endsWith('x') ? 'not-managed' : 'managed'])
  }

  const prefix = path.join(root, 'opt/marnu')
  const plan = { kind: 'system', prefix, version: '1.1.0', ...makePackage('1.1.0') } as const
  fs.writeFileSync(path.join(folder, 'refused'), '')
  // The refusal arrives as the first word, so permission is asked for while the app still runs and
  // nothing has been replaced.
  expect(await finish(await beginUpdate(plan))).toMatchObject({
    kind: 'failed',
    reason: expect.stringContaining('Request dismissed'),
  })
  fs.rmSync(path.join(folder, 'refused'))
  expect(await finish(await beginUpdate({ ...plan, sha256: 'b'.repeat(64) }))).toMatchObject({ kind: 'failed' })
  expect([versionIn(prefix), started()]).toEqual(['1.0.0', ''])
  expect(await finish(await beginUpdate(plan))).toEqual({ kind: 'ready' })
  expect(versionIn(prefix)).toBe('1.1.0')
  await vi.waitFor(() => expect(started()).toContain('1.1.0 '))
  expect(fs.readdirSync(path.join(prefix, 'releases'))).toEqual(['1.1.0'])

  // Another program installs something at this moment: the next start tells why nothing is new.
  program('dpkg', 'echo "dpkg: error: the lock is held by apt" >&2; exit 2')
  // The word is still "ready", as dpkg fails only after the app has made way. The old version is
  // then started again.
  expect(await finish(await beginUpdate({ ...plan, version: '1.2.0', ...makePackage('1.2.0') }))).toEqual({
    kind: 'ready',
  })
  expect(versionIn(prefix)).toBe('1.1.0')
  // The report is deleted at the start of each run, so this is the fault of the last one, without
  // the time and version written before it.
  expect(takeInstallFault(path.join(folder, 'report'), silentLogger)).toBe('dpkg: error: the lock is held by apt')
})
