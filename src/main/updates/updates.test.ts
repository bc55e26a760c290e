/*
 * Runs the real update check, patch keeper, status keeper and settings against a local test cloud
 * that serves manifests and packages. Each test gets a fresh temporary folder and cloud; makeApp
 * wires the parts together as an app would. Calling it again in one test acts as a restart, since
 * what was in memory is gone while the files remain. Most expectations look at three places
 * together: the answer, the keeper's state and the files on the disk.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { UpdateStatus } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startCloud, type TestCloud } from '../cloud/testing'
import { systemClock } from '../foundation/clock'
import { silentLogger } from '../sessions/records.testing'
import type { Installation } from './installation'
import { isUsableBetaManifest, readManifest } from './manifest'
import { createPatchKeeper } from './stagedPatch'
import { sweepStaleUpdateTempDirs } from './staleTemp'
import { createStatusKeeper } from './status'
import { createUpdateCheck } from './updateCheck'
import { createUpdateSettings } from './updateSettings'

let folder: string
let cloud: TestCloud
beforeEach(async () => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'updates-test-'))
  cloud = await startCloud()
})
afterEach(async () => {
  await cloud.close()
  fs.rmSync(folder, { recursive: true, force: true })
})

/**
 * Only kind matters to the check, hence the incomplete installation behind a cast. Pushed statuses
 * are collected, because short-lived ones such as "superseding" are over before the answer comes.
 */
function makeApp({ runningVersion = '1.0.0', kind = 'user' as Installation['kind'] } = {}) {
  const pushed: UpdateStatus[] = []
  const status = createStatusKeeper({ push: (_, told) => void pushed.push(told as UpdateStatus) }, () => {})
  const place = path.join(folder, 'updates')
  const patches = createPatchKeeper({
    folder: place,
    getPhase: () => status.get().status,
    setIdle: () => status.set({ status: 'idle' }),
    log: silentLogger,
  })
  const settings = createUpdateSettings(folder)
  const check = createUpdateCheck({
    ...{ patches, status, runningVersion, fetch, clock: systemClock, log: silentLogger },
    base: cloud.releases.environment().TOVRA_UPDATES_URL ?? '',
    folder: place,
    installation: { kind, prefix: folder } as Installation,
    // Read from the settings at each lookup, so a test can switch channels in the middle.
    followsBeta: () => settings.channel.read().enableBeta,
  })
  return { pushed, status, patches, settings, check, place }
}

/**
 * The default content names the version, so packages of different versions have different digests.
 * For 1.1.0 it is 14 characters a thousand times, 14,000 bytes.
 */
function makePackage(version: string, content = `package ${version} `.repeat(1000)): string {
  const file = path.join(folder, `marnu_${version}_amd64.deb`)
  fs.writeFileSync(file, content)
  return file
}

test('a newer version is fetched and ready, and a newer one still takes its place', async () => {
  const { check, status, patches, place, pushed } = makeApp()
  // Nothing is published yet, so no manifest can be read.
  expect(await check.checkForUpdate()).toBe('manifest_failed')
  cloud.releases.publish({ version: '1.0.0', file: makePackage('1.0.0') })
  // The same version as the running one is not newer.
  expect(await check.checkForUpdate()).toBe('idle')
  cloud.releases.publish({ version: '1.1.0', file: makePackage('1.1.0') })
  expect(await check.checkForUpdate()).toBe('ready')
  expect(status.get()).toEqual({ status: 'ready', version: '1.1.0' })
  // The last progress report is merged into the status that was set when the download began, which
  // is why version and progress stand together.
  expect(pushed).toContainEqual({ status: 'downloading', version: '1.1.0', progress: 100 })
  cloud.releases.publish({ version: '1.2.0', file: makePackage('1.2.0') })
  expect(await check.checkForUpdate()).toBe('ready')
  expect(pushed).toContainEqual({ status: 'superseding', version: '1.2.0' })
  expect(patches.get()?.version).toBe('1.2.0')
  // Staging 1.2.0 removed the package of 1.1.0. The version appears twice, once as the prefix and
  // once in the published name.
  expect(fs.readdirSync(place).filter((name) => name.endsWith('.deb'))).toEqual(['1.2.0-marnu_1.2.0_amd64.deb'])

  // The next start knows nothing of the digest: what lies there counts once the manifest vouches for it.
  const next = makeApp()
  // The info file still names 1.2.0, but the digest is held only in memory, and a new keeper has
  // none.
  expect(next.patches.readStagedLinuxDebSha256(patches.get()?.file ?? '')).toBeNull()
  const asked = cloud.requests.length
  expect(await next.check.checkForUpdate()).toBe('ready')
  // One manifest and no package: the file on the disk matched the published digest, so its bytes
  // weren't asked for again.
  expect(cloud.requests.slice(asked).map(({ path: place }) => place)).toEqual([expect.stringContaining('manifest')])
  // And the one after the update removes it.
  const updated = makeApp({ runningVersion: '1.2.0' })
  // 1.2.0 is now the running version, so the package and its info file both go, and the folder is
  // left empty.
  updated.check.tidyUp()
  expect(fs.readdirSync(place)).toEqual([])
})

// The first case has the right size and a wrong digest, so size alone can't let it through. The
// other two have addresses that don't lie below the base.
test.each([
  ['of another content', (file: string) => ({ file: `packages/${file}`, sha256: 'a'.repeat(64), size: 15_000 })],
  ['on another server', () => ({ file: 'https://elsewhere.test/x.deb', sha256: 'a'.repeat(64), size: 5 })],
  ['above the manifest', () => ({ file: '../../x.deb%00', sha256: 'a'.repeat(64), size: 5 })],
])('a package %s is not taken', async (_, installer) => {
  const { check, patches, status } = makeApp()
  const file = makePackage('2.0.0', 'x'.repeat(15_000))
  cloud.releases.publish({ version: '2.0.0', file, installer: installer(path.basename(file)) })
  // Either answer will do: refused with the manifest, the status stays "idle"; refused at the
  // download, it becomes "error".
  expect(await check.checkForUpdate()).toMatch(/_failed$/)
  expect([patches.get(), status.get().status]).toEqual([null, expect.stringMatching(/idle|error/)])
})

test('a download that breaks off goes on where it was', async () => {
  const { check, patches } = makeApp()
  const file = makePackage('2.0.0', 'x'.repeat(500_000))
  cloud.releases.publish({ version: '2.0.0', file })
  cloud.fail(`/packages/${path.basename(file)}`, { kind: 'cut', times: 1 })
  expect(await check.checkForUpdate()).toBe('download_failed')
  expect(await check.checkForUpdate()).toBe('ready')
  // The first digit may not be 0, so the second request must begin after bytes that the broken one
  // had already brought.
  expect(cloud.requests.at(-1)?.headers.range).toMatch(/^bytes=[1-9]/)
  // Compares all bytes, since a wrong joint between the two parts would not show in the answer.
  expect(fs.readFileSync(patches.get()?.file ?? '').equals(fs.readFileSync(file))).toBe(true)
})

test('clones and installations of unknown origin are left alone', async () => {
  cloud.releases.publish({ version: '9.0.0', file: makePackage('9.0.0') })
  // The manifest is read here, and 9.0.0 is newer than 1.0.0; for a clone the answer comes before
  // any request, as the unchanged count shows.
  expect(await makeApp({ kind: 'by-hand' }).check.checkForUpdate()).toBe('manual_download')
  const asked = cloud.requests.length
  expect(await makeApp({ kind: 'clone' }).check.checkForUpdate()).toBe('manual_download')
  expect(cloud.requests.length).toBe(asked)
})

test('whoever leaves the test versions gets none of them installed, whatever is being decided', async () => {
  const { check, patches, settings, status, place } = makeApp()
  const packages = () => fs.readdirSync(place).filter((name) => name.endsWith('.deb'))
  // Without a finished version there would be no manifest for the ordinary channel, and the first
  // check would answer "manifest_failed" instead of "idle".
  cloud.releases.publish({ version: '1.0.0', file: makePackage('1.0.0') })
  cloud.releases.publish({ version: '2.0.0-beta.1', file: makePackage('2.0.0-beta.1'), isBeta: true })
  expect(await check.checkForUpdate()).toBe('idle')
  settings.channel.choose(true)
  expect(await check.checkForUpdate()).toBe('ready')
  // The hold alone makes the package unusable; nothing is removed until it is committed.
  const hold = patches.holdForChannelChange()
  expect(patches.isUsable()).toBe(false)
  await patches.whileDeciding(async () => {
    settings.channel.choose(false)
    // Committing clears the channel's package, but a decision is still open, so the keeper only
    // defers it: the info file goes, the package stays.
    hold.commit()
    // Only what the next start would go by is gone at once.
    expect([patches.readInfo().version, patches.isUsable(), packages().length]).toEqual([null, false, 1])
  })
  // The end of the decision carried out the deferred clear.
  expect([patches.get(), status.get().status, packages()]).toEqual([null, 'idle', []])

  // What is being installed is no longer anybody's to remove.
  settings.channel.choose(true)
  await check.checkForUpdate()
  patches.commit()
  // After commit() this only notes that the channel was left; file and status stay as they are.
  patches.clearStagedPatch()
  expect(packages()).toHaveLength(1)
  // But for the case that it isn't installed after all.
  patches.release()
  // release() finds that note and does the clearing that was skipped.
  expect([patches.get(), status.get().status, packages()]).toEqual([null, 'idle', []])
})

test('the account service turns test versions on only where the user has not chosen', async () => {
  const { channel } = createUpdateSettings(folder)
  // The last word lies with the callback: when it says no, nothing is written and the answer is
  // false.
  expect(await channel.enableUnlessChosen(() => false)).toBe(false)
  expect(await channel.enableUnlessChosen(() => true)).toBe(true)
  // Turned on by the service, the setting doesn't count as the user's own choice, so the user's
  // later "no" is what blocks the next attempt.
  expect(channel.read()).toEqual({ enableBeta: true, isCustomized: false })
  channel.choose(false)
  expect(await channel.enableUnlessChosen(() => true)).toBe(false)
  // A second instance on the same folder proves that the choice was stored on the disk.
  expect(createUpdateSettings(folder).channel.read()).toEqual({ enableBeta: false, isCustomized: true })
})

test('a test version counts as there only with a package that could be verified', async () => {
  // Capital letters in the digest are accepted; it has to be 64 characters long.
  const installer = { file: 'marnu.deb', sha256: 'A'.repeat(64), size: 1 }
  const manifest = (change: object, version = '1.2.3') =>
    JSON.stringify({ app: { version, installer: { ...installer, ...change } } })
  expect(isUsableBetaManifest(manifest({}), 'linux')).toBe(true)
  // Wrong ending, digest one character short, empty package, size as text: each spoils just one
  // property of a valid entry.
  const broken = [{ file: 'marnu.rpm' }, { sha256: 'a'.repeat(63) }, { size: 0 }, { size: '5' }]
  for (const change of broken) {
    expect(isUsableBetaManifest(manifest(change), 'linux')).toBe(false)
    // On macOS the same broken entries don't matter for the probe; there a proper version is
    // enough, as the last case with "newest" shows.
    expect(isUsableBetaManifest(manifest(change), 'darwin')).toBe(true)
    expect(readManifest(manifest(change), 'https://cdn.test/marnu', 'linux')).toBeNull()
  }
  expect(isUsableBetaManifest(manifest({}, 'newest'), 'darwin')).toBe(false)

  const { check } = makeApp()
  const place = `/manifest-${process.platform}-${process.arch}-beta.json`
  expect(await check.probeBetaManifest()).toBe(false)
  cloud.releases.publish({ version: '2.0.0', file: makePackage('2.0.0'), isBeta: true })
  expect(await check.probeBetaManifest()).toBe(true)
  cloud.fail(place, { kind: 'hang' })
  // A server that never answers would hold the test for the default 8 seconds, so a limit of 50 ms
  // is passed.
  expect(await check.probeBetaManifest(50)).toBe(false)
})

test('only what updates have left for a week is swept away', async () => {
  const now = Date.now()
  const hours = (count: number) => new Date(now - count * 60 * 60 * 1000)
  // Ages in hours: 168 is exactly a week and goes, 167 stays. "other" is far older, but its name
  // isn't one that updates use.
  for (const [name, age] of [
    ['marnu-update-old', 7 * 24],
    ['tovra-update.1', 200],
    ['marnu-update-young', 7 * 24 - 1],
    ['other', 900],
  ] as const) {
    fs.mkdirSync(path.join(folder, name))
    // The sweep goes by the modification time, which a new folder has at the present moment, so it
    // is set back by hand.
    fs.utimesSync(path.join(folder, name), hours(age), hours(age))
  }
  await sweepStaleUpdateTempDirs(folder, now, silentLogger)
  expect(fs.readdirSync(folder).sort()).toEqual(['marnu-update-young', 'other'])
  // A folder that doesn't exist must not make it throw.
  await sweepStaleUpdateTempDirs(path.join(folder, 'missing'), now, silentLogger)
})
