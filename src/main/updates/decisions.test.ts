/*
 * Tests the decisions behind an update: whether the app may restart by itself, what counts as
 * work, which Linux installation belongs to the user, whether the Windows libraries are whole, and
 * how release notes are fetched. Most of the questions are put to the real functions with plain
 * values or small functions as input. Installations and libraries are real files in `folder`,
 * which is made anew before each test and deleted after it. The notes come from a test cloud that
 * can be told to fail.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startCloud } from '../cloud/testing'
import { silentLogger } from '../sessions/records.testing'
import { evaluateRelaunchBusyActivity, type RelaunchActivitySources } from './busyActivity'
import {
  findLinuxUserInstallation,
  formatLinuxProbeError,
  missingLinuxUserInstallTools,
  recognizeLinuxUserInstallation,
} from './installation/linuxInstallation'
import { platformKey } from './manifest'
import { createRelaunchGate, getAutoRelaunchBlockReason, type RelaunchDecision } from './relaunchGate'
import { createReleaseNotes } from './releaseNotes'
import {
  bundledRuntimeFolder,
  checkWindowsUpdaterPrerequisites,
  stageBundledWindowsUpdaterRuntime,
  validateRuntimeFile,
  WINDOWS_UPDATER_RUNTIME_FILES,
} from './windowsRuntime'

let folder: string
beforeEach(() => {
  // The system's temp folder can itself be a link, as on macOS. Resolving it first keeps the paths
  // built here equal to resolved ones.
  folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'decisions-test-')))
})
afterEach(() => fs.rmSync(folder, { recursive: true, force: true }))

/**
 * Nothing speaks against a restart, but barely: 60 of 60 seconds idle, 10,000 - 9,000 = 1,000 ms
 * since the last work, and 10,000 - 8,000 = 2,000 ms since the last resume. So reaching a limit is
 * enough, and the rows below can break one with a single millisecond or second.
 */
const free: RelaunchDecision = {
  ...{ enabled: true, requiresInteractiveAuth: false, isDev: false, status: 'ready', isRelaunching: false },
  ...{ hasBusyTasks: false, idleTimeSeconds: 60, idleState: 'idle', nowMs: 10_000 },
  ...{ lastBusyAtMs: 9_000, lastResumeAtMs: 8_000 },
  ...{ idleThresholdSeconds: 60, busyQuietPeriodMs: 1_000, resumeCooldownMs: 2_000 },
}

// Many rows break several conditions at once, which fixes the order of the reasons: the one
// checked first is told. A locked screen passes like an idle one but still needs the 60 seconds,
// and an 'active' state blocks even after 999 seconds.
test.each<[Partial<RelaunchDecision>, ReturnType<typeof getAutoRelaunchBlockReason>]>([
  [{}, null],
  [{ idleState: 'locked' }, null],
  [{ enabled: false, requiresInteractiveAuth: true }, 'disabled'],
  [{ requiresInteractiveAuth: true, isDev: true, status: 'idle' }, 'interactive-auth'],
  [{ isDev: true, status: 'idle' }, 'dev'],
  [{ status: 'superseding', isRelaunching: true }, 'not-ready'],
  [{ isRelaunching: true, hasBusyTasks: true }, 'relaunching'],
  [{ hasBusyTasks: true }, 'busy'],
  [{ lastBusyAtMs: 9_001, lastResumeAtMs: 9_999 }, 'recent-busy'],
  [{ lastResumeAtMs: 8_001, idleState: 'unknown' }, 'recent-resume'],
  [{ idleState: 'unknown', idleTimeSeconds: 0 }, 'screen-state-unknown'],
  [{ idleState: 'active', idleTimeSeconds: 999 }, 'user-active'],
  [{ idleState: 'locked', idleTimeSeconds: 59 }, 'user-active'],
])('the app restarts by itself only when nothing speaks against it: %j', (change, reason) => {
  expect(getAutoRelaunchBlockReason({ ...free, ...change })).toBe(reason)
})

test('a decision rests on what holds when it is made, and work that was seen counts for a while', async () => {
  const now = { status: 'ready' as RelaunchDecision['status'], isBusy: true, ms: 1e9 }
  let whileLooking = () => {}
  const { getAutoRelaunchBlockReasonForCurrentState: ask } = createRelaunchGate({
    readCurrent: () => ({ ...free, status: now.status }),
    async isBusy() {
      whileLooking()
      return now.isBusy
    },
    power: { idleState: async () => 'idle', idleSeconds: async () => 99_999, on: () => () => {} },
    now: () => now.ms,
  })
  expect(await ask()).toBe('busy')
  now.isBusy = false
  // The clock has not moved since work was seen, so the gate has to remember that by itself.
  expect(await ask()).toBe('recent-busy')
  // An hour is enough for the quiet time after work to run out.
  now.ms += 60 * 60_000
  expect(await ask()).toBeNull()
  // It is thrown away while somebody looks for work.
  whileLooking = () => {
    now.status = 'idle'
  }
  // The status changed inside `isBusy`. A gate that had read it before that wait would still take
  // the version for ready.
  expect(await ask()).toBe('not-ready')
})

test('all that a restart would cut off counts, and what can not be told as well', async () => {
  // A spy, because it matters below whether the scheduler is asked at all.
  const scheduler = vi.fn(async () => false)
  const quiet: RelaunchActivitySources = {
    anySessionInTurn: () => false,
    listClaudeBackgroundSessions: () => [],
    anyBackgroundBashRunning: () => false,
    anyPiSubagentRunning: () => false,
    listOtherActivities: () => [],
    anySchedulerRunRunning: scheduler,
  }
  const fail = () => {
    throw new Error('unknown')
  }
  const evaluate = (change: Partial<RelaunchActivitySources>) => evaluateRelaunchBusyActivity({ ...quiet, ...change })
  // A probe that throws adds its own reason and doesn't keep the others from being heard.
  expect(await evaluate({ anySessionInTurn: () => true, anyPiSubagentRunning: fail })).toEqual({
    busy: true,
    reasons: ['session-in-turn', 'pi-subagent-probe-failed'],
  })
  // The quick looks had found something already, so the slower question was spared.
  expect(scheduler).not.toHaveBeenCalled()
  expect(await evaluate({})).toEqual({ busy: false, reasons: [] })
  const reasonsOf = async (change: Partial<RelaunchActivitySources>) => (await evaluate(change)).reasons
  expect(await reasonsOf({ anySchedulerRunRunning: async () => true })).toEqual(['scheduler-run-running'])
  // `fail` throws at once instead of returning a promise that rejects. The call lies inside the
  // `try`, so both count alike.
  expect(await reasonsOf({ anySchedulerRunRunning: fail })).toEqual(['scheduler-run-probe-failed'])
  // It begins while the schedules are asked.
  let hasBegun = false
  const begin = async () => {
    hasBegun = true
    return false
  }
  // The first look finds nothing, then `begin` sets the flag and reports no run. The reason can
  // come only from the second look, after the wait.
  expect(await reasonsOf({ anySchedulerRunRunning: begin, anySessionInTurn: () => hasBegun })).toEqual([
    'session-in-turn',
  ])
})

test('an installation of the user is known by its layout, down to the owner of each file', () => {
  // `getuid` doesn't exist on Windows, hence the fallback.
  const userId = process.getuid?.() ?? 0
  const prefix = path.join(folder, 'apps/marnu')
  const release = path.join(prefix, 'releases/1.2.3-beta.1')
  const marker = path.join(prefix, '.marnu-user-install')
  const executable = path.join(release, 'Marnu')
  fs.mkdirSync(release, { recursive: true })
  fs.writeFileSync(executable, '')
  // The blank and the line break around the marker's text must not matter. What follows the colon
  // is the region.
  fs.writeFileSync(marker, ' marnu-user-install-v1:cn\n')
  // The link is relative, and `current` in the result is its target just as written here.
  fs.symlinkSync('releases/1.2.3-beta.1', path.join(prefix, 'current'))
  const known = { prefix, current: 'releases/1.2.3-beta.1', region: 'cn' }
  expect(recognizeLinuxUserInstallation(path.join(prefix, 'current/Marnu'), folder, userId)).toEqual(known)
  expect(findLinuxUserInstallation(executable, folder, userId)).toEqual(known)
  // The second argument is the home folder. Neither the installation's own prefix nor a folder
  // that doesn't hold it will do.
  expect(recognizeLinuxUserInstallation(executable, prefix, userId)).toBeNull()
  expect(recognizeLinuxUserInstallation(executable, path.join(folder, 'other'), userId)).toBeNull()
  expect(recognizeLinuxUserInstallation(executable, folder, userId + 1)).toBeNull()

  fs.mkdirSync(path.join(prefix, '.install.lock'))
  // While the lock exists, `findLinuxUserInstallation` answers null, though the layout itself is
  // still recognized.
  expect(findLinuxUserInstallation(executable, folder, userId)).toBeNull()
  expect(recognizeLinuxUserInstallation(executable, folder, userId)).toEqual(known)
  fs.rmdirSync(path.join(prefix, '.install.lock'))
  // The lock is gone again, so this null comes from `previous` being a plain file.
  fs.writeFileSync(path.join(prefix, 'previous'), '')
  expect(findLinuxUserInstallation(executable, folder, userId)).toBeNull()

  fs.renameSync(marker, path.join(folder, 'marker'))
  // The text can still be read through the link, but the marker has to be a file of its own.
  fs.symlinkSync(path.join(folder, 'marker'), marker)
  expect(recognizeLinuxUserInstallation(executable, folder, userId)).toBeNull()
  fs.rmSync(marker)
  fs.writeFileSync(marker, 'marnu-user-install-v1:global')
  fs.mkdirSync(path.join(prefix, 'releases/2.0.0'))
  fs.rmSync(path.join(prefix, 'current'))
  fs.symlinkSync('releases/2.0.0', path.join(prefix, 'current'))
  // `current` now leads to 2.0.0, while the executable lies in 1.2.3-beta.1. A release that
  // `current` doesn't point to is not recognized.
  expect(recognizeLinuxUserInstallation(executable, folder, userId)).toBeNull()
})

test('only tools that are missing are named, and a failed look tells nothing of its output', async () => {
  // A look that takes too long is no answer.
  const look = () => missingLinuxUserInstallTools(['sh', 'no-such-tool', 'ls', '$(touch x)'])
  await expect.poll(look, { timeout: 30_000 }).toEqual(['no-such-tool', '$(touch x)'])
  const reasonOf = (error: object) => JSON.parse(formatLinuxProbeError(error, path.join(os.homedir(), 'x')))
  expect(reasonOf({ code: 'ETIMEDOUT', signal: 'SIGTERM' })).toEqual({
    ...{ reason: 'timeout', code: 'ETIMEDOUT', signal: 'SIGTERM', path: '~/x' },
  })
  // A kill signal without any code is read as a timeout too.
  expect(reasonOf({ signal: 'SIGKILL' }).reason).toBe('timeout')
  expect(reasonOf({ code: 'EACCES' }).reason).toBe('not-executable')
  // A code or signal with blanks or punctuation is left out of the message, while the numeric
  // status stays.
  expect(reasonOf({ status: 2, code: 'a secret!', signal: 'x y' })).toEqual({
    ...{ reason: 'query-failed', status: 2, path: '~/x' },
  })
})

test('libraries for the updater on Windows are used only whole, and half a copy of them stops it', () => {
  const resources = path.join(folder, 'resources')
  const bundled = bundledRuntimeFolder(resources)
  fs.mkdirSync(bundled, { recursive: true })
  // Each file contains its own name, so size and hash are easy to work out. The hash is listed in
  // capitals to show that case doesn't count.
  const files = WINDOWS_UPDATER_RUNTIME_FILES.map((name) => {
    fs.writeFileSync(path.join(bundled, name), name)
    return { name, size: name.length, sha256: createHash('sha256').update(name).digest('hex').toUpperCase() }
  })
  const [first] = files
  fs.writeFileSync(path.join(bundled, 'files.json'), JSON.stringify(files))
  const target = path.join(folder, 'target')
  // No system folder is given, so the whole bundled set is enough by itself.
  expect(checkWindowsUpdaterPrerequisites(undefined, resources).isSatisfied).toBe(true)
  expect(checkWindowsUpdaterPrerequisites(undefined, null).missing).toEqual(WINDOWS_UPDATER_RUNTIME_FILES)
  expect(stageBundledWindowsUpdaterRuntime(resources, target)).toBe('staged')
  // The list `files.json` is not copied along.
  expect(fs.readdirSync(target).sort()).toEqual([...WINDOWS_UPDATER_RUNTIME_FILES].sort())

  if (!first) throw new Error('there are none')
  expect(() => validateRuntimeFile(bundled, { ...first, size: 1 })).toThrow(
    `${first.name} size mismatch: expected 1, got ${first.size}`,
  )
  expect(() => validateRuntimeFile(folder, first)).toThrow('got not a file')
  // The length stays the same, so the size check passes and only the hash can tell the difference.
  fs.writeFileSync(path.join(bundled, first.name), 'x'.repeat(first.size))
  expect(() => validateRuntimeFile(bundled, first)).toThrow(`sha256 mismatch: expected ${first.sha256.toLowerCase()}`)
  // A bundle that fails its check is not used, yet this alone doesn't stop the updater. That is
  // what sets it apart from 'blocked' below.
  expect(stageBundledWindowsUpdaterRuntime(resources, target)).toBe('fallback-safe')

  fs.writeFileSync(path.join(bundled, first.name), first.name)
  fs.rmSync(target, { recursive: true })
  // The bundle is whole again, so the fault now lies in the target: a folder with something in it
  // sits where the first library belongs.
  fs.mkdirSync(path.join(target, first.name, 'in the way'), { recursive: true })
  expect(stageBundledWindowsUpdaterRuntime(resources, target)).toBe('blocked')
  const system = path.join(folder, 'windows')
  fs.mkdirSync(path.join(system, 'System32'), { recursive: true })
  for (const name of WINDOWS_UPDATER_RUNTIME_FILES.slice(1)) fs.writeFileSync(path.join(system, 'System32', name), 'x')
  // An empty file counts as missing. The others hold a single letter and pass, so the system's own
  // copies aren't compared with the list.
  fs.writeFileSync(path.join(system, 'System32', first.name), '')
  expect(checkWindowsUpdaterPrerequisites(system, null).missing).toEqual([first.name])
})

test('notes are fetched once for all who ask, and again after they could not be read', async () => {
  const cloud = await startCloud()
  const waits: number[] = []
  const notes = createReleaseNotes({
    ...{ platformKey: platformKey(), fetch, now: Date.now, log: silentLogger },
    base: cloud.releases.environment().TOVRA_UPDATES_URL ?? '',
    // Waits are noted instead of slept through, so the retries cost no time.
    wait: async (delay) => void waits.push(delay),
  })
  const place = (name: string) => `/notice/${platformKey()}/${name}.json`
  expect(await notes.fetchReleaseNotes('1.0.0')).toBeNull()
  // Notes that were never published are no reason to try again.
  expect(waits).toEqual([])
  cloud.releases.publishNotes('1.0.0', { version: '1.0.0', sections: [{ title: 'New Features', items: [] }] })
  // A section without items leaves nothing to show. The null isn't kept either, as the notes
  // published next are found.
  expect(await notes.fetchReleaseNotes('1.0.0')).toBeNull()
  // A plain string becomes an item with an empty author, and the number is dropped.
  const sections = [{ title: 'New Features', items: [{ text: 'Updates', author: 'Ada' }, 'Plain words', 7] }]
  cloud.releases.publishNotes('1.0.0', { version: '1.0.0', sections, contributors: ['Ada', 5] })
  cloud.fail(place('1.0.0'), { kind: 'status', status: 503, times: 2 })
  const before = cloud.count(place('1.0.0'))
  const [one, other] = await Promise.all([notes.fetchReleaseNotes('1.0.0'), notes.fetchReleaseNotes('1.0.0')])
  // The very same object, so both callers shared one fetch.
  expect(one).toBe(other)
  expect(one).toMatchObject({
    sections: [
      {
        items: [
          { text: 'Updates', author: 'Ada' },
          { text: 'Plain words', author: '' },
        ],
      },
    ],
    contributors: ['Ada'],
  })
  expect(await notes.fetchReleaseNotes('1.0.0')).toBe(one)
  // Two answers of 503 cause waits of 500 and 1,000 ms, and the third request succeeds. The later
  // call added none.
  expect([waits, cloud.count(place('1.0.0')) - before]).toEqual([[500, 1000], 3])

  cloud.releases.publishNotes('index', { versions: ['1.0.0'] })
  // The index must be a bare list. Entries that aren't strings are left out, as the next answer
  // shows.
  expect(await notes.fetchReleaseNotesIndex()).toBeNull()
  cloud.releases.publishNotes('index', ['1.0.0', 5, '0.9.0'])
  expect(await notes.fetchReleaseNotesIndex()).toEqual(['1.0.0', '0.9.0'])
  await cloud.close()
})
