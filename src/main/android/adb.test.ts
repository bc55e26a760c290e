/*
 * Checks how an adb is found, run and ended, how its devices are read and chosen, and how the
 * platform tools are downloaded. The adb programs are shell scripts in a temporary home that write
 * each call to a file there, so a test can compare which copy ran, with which arguments and in
 * what order. Processes and ports are real, which is why some expectations are waited for. The
 * later tests feed the parsers, the choice of a device and the download with fixed input.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { freePort } from '../../../e2e/support/host'
import { scanOsProcesses } from '../agents/processes/processTable'
import { readProcessStartIdentity } from '../foundation/processIdentity'
import { zip } from '../foundation/zip'
import { type AdbPlaces, getAdbCandidates } from './adbCandidates'
import { createAdbProgram } from './adbProgram'
import { classifyConfiguredDeviceIssue, createDeviceList, parseDevices, resolveTargetDevice } from './devices'
import { downloadPlatformToolsZip, preparePlatformTools } from './platformTools'
import { parseFocusedComponent } from './screen'
import type { AndroidSettings } from './types'

const NO_SETTINGS: AndroidSettings = { adbPathOverride: null, defaultDeviceSerial: null }
const log = { debug: vi.fn(), info() {}, warn() {}, error() {} } as never

let home: string
// Each test gets its own home, so the file of calls starts out missing and no script of another
// test is found.
beforeEach(async () => {
  home = await fs.mkdtemp(path.join(os.tmpdir(), 'marnu-adb-'))
})
afterEach(() => fs.rm(home, { recursive: true, force: true }))

/**
 * A function, because home has a value only once beforeEach has run. The home's bin folder comes
 * first on PATH, and the system folders behind it hold what the scripts need. Port 1 stands in for
 * 5037, so an adb server that runs on this computer is not taken into account.
 */
const places = (): AdbPlaces => ({
  ...{ platform: 'linux', arch: 'x64', home, preparedDir: path.join(home, 'prepared') },
  ...{
    resourcesDir: path.join(home, 'resources'),
    env: { PATH: `${home}/bin:/usr/bin:/bin`, ANDROID_ADB_SERVER_PORT: '1' },
  },
})

/**
 * The settings are read through a function, so a test can change them while the program lives.
 */
const options = (settings: () => AndroidSettings = () => NO_SETTINGS) => ({
  ...{ readSettings: settings, places: async () => places(), log, serverNote: path.join(home, 'adb-server.json') },
  scanProcesses: scanOsProcesses,
})

/** Notes what it was asked for. */
async function writeAdb(place: string, script: string): Promise<string> {
  const file = path.join(home, place)
  await fs.mkdir(path.dirname(file), { recursive: true })
  // Writes the folder of the script and its arguments before anything else: bin/adb with devices
  // gives the line "bin devices", also when the script then fails.
  await fs.writeFile(file, `#!/bin/sh\necho "$(basename "$(dirname "$0")") $*" >> ${home}/calls\n${script}\n`, {
    mode: 0o755,
  })
  return file
}
const calls = async () => (await fs.readFile(path.join(home, 'calls'), 'utf8')).trim().split('\n')

test('adb is looked for at the places of each computer, and only where the user says so', () => {
  const listed = (settings = NO_SETTINGS, more: Partial<AdbPlaces> = {}) =>
    getAdbCandidates(settings, { ...places(), ...more }).map(({ source, command }) => `${source} ${command}`)
  // The spaces around the path are cut off, and no other candidate follows it.
  expect(listed({ ...NO_SETTINGS, adbPathOverride: ' /my/adb ' })).toEqual(['custom /my/adb'])
  expect(listed(NO_SETTINGS, { adbVariable: '/its/adb' })).toEqual(['env /its/adb'])
  expect(listed().map((one) => one.replace(home, ''))).toEqual([
    'bundled /resources/platform-tools/linux-x64/adb',
    'prepared /prepared/linux-x64/adb',
    'sdk /Library/Android/sdk/platform-tools/adb',
    'sdk /Android/Sdk/platform-tools/adb',
    ...['path /opt/homebrew/bin/adb', 'path /usr/local/bin/adb', 'path adb'],
  ])
  // There is no key for this platform with arm64, so the bundled and prepared places drop out and
  // the SDK comes first.
  expect(listed(NO_SETTINGS, { arch: 'arm64' })[0]).toMatch(/^sdk /)
})

test('an adb that doesn’t run is passed over, unless the user has named it', async () => {
  await writeAdb('Android/Sdk/platform-tools/adb', 'exit 1')
  await writeAdb('bin/adb', 'echo Version 1')
  const custom = await writeAdb('custom/adb', 'echo broken >&2; exit 1')
  let settings: AndroidSettings = NO_SETTINGS
  const adb = createAdbProgram(options(() => settings))
  // The copy in the SDK folder exists but exits with 1, so the search goes on to the one on PATH.
  expect(await adb.resolveAdbCommandForSpawn()).toMatchObject({ source: 'path', command: 'adb' })
  // This is the answer kept from the search. No second process runs for it, so the calls below
  // hold "bin version" once.
  expect((await adb.spawnAdb(['version'], 1000)).stdout).toBe('Version 1\n')
  await adb.spawnAdb(['devices'], 1000)
  await adb.disposeAndroidAdb()
  // There is no kill-server at the end, as an adb from PATH is not the app's own.
  expect(await calls()).toEqual(['platform-tools version', 'bin version', 'bin devices'])
  // Another setting gives another list of candidates, so the adb that was found before no longer
  // counts. The failure of the named one is passed on.
  settings = { ...NO_SETTINGS, adbPathOverride: custom }
  await expect(adb.spawnAdb(['devices'], 1000)).rejects.toThrow('broken')
})

test('the server of the app’s own adb ends with the app, once', async () => {
  await writeAdb('prepared/linux-x64/adb', 'exit 0')
  const adb = createAdbProgram(options())
  await adb.spawnAdb(['devices'], 1000)
  await adb.disposeAndroidAdb()
  await adb.disposeAndroidAdb()
  // The kill-server process is detached and not waited for, so its line may come after the dispose
  // has returned.
  await vi.waitFor(async () => expect((await calls()).at(-1)).toBe('linux-x64 kill-server'))
  // They are version, devices and one kill-server; the second dispose adds none.
  expect((await calls()).length).toBe(3)
})

test('a server that the app was killed beside ends with the next life of the app, and nobody else’s does', async () => {
  // The first devices call leaves a sleeping shell behind whose arguments look like those of an
  // adb server. The empty command after the sleep keeps the shell itself in the list of processes,
  // where it could otherwise be replaced by sleep.
  const port = await freePort()
  // As adb starts it: the words stand in the list of processes.
  await writeAdb(
    'prepared/linux-x64/adb',
    `[ "$1" = devices ] && [ ! -e ${home}/pid ] && { sh -c 'sleep 20; :' adb -L tcp:${port} fork-server server >/dev/null 2>&1 & echo $! > ${home}/pid; }
    exit 0`,
  )
  const env = { ...places().env, ANDROID_ADB_SERVER_PORT: String(port) }
  const start = () => createAdbProgram({ ...options(), places: async () => ({ ...places(), env }) })
  // It is never disposed, which stands for an app that was killed: its note of the server stays.
  const killed = start()
  await killed.spawnAdb(['devices'], 1000)
  const pid = Number(await fs.readFile(path.join(home, 'pid'), 'utf8'))
  // The sleeping shell opens no port, so this listener answers in its place.
  const listener = net.createServer().listen(port, '127.0.0.1')
  const next = start()
  // The port answers, but the note names the same port. The server therefore counts as the app's
  // own, and the dispose may end it.
  await next.spawnAdb(['devices'], 1000)
  await next.disposeAndroidAdb()
  await vi.waitFor(async () => expect((await calls()).at(-1)).toBe('linux-x64 kill-server'))

  // It has ended by that, and another one has come.
  const count = (await calls()).length
  // The note is gone while the port still answers, so this server counts as somebody else's and
  // gets no kill-server.
  const third = start()
  await third.spawnAdb(['devices'], 1000)
  await third.disposeAndroidAdb()
  expect((await calls()).slice(count)).toEqual(['linux-x64 version', 'linux-x64 devices'])
  listener.close()

  // A life that has no use for it ends it as well.
  process.kill(pid)
  // Without this file the next devices call starts a new sleeping shell.
  await fs.rm(path.join(home, 'pid'))
  await start().spawnAdb(['devices'], 1000)
  const left = Number(await fs.readFile(path.join(home, 'pid'), 'utf8'))
  // This one has run no adb, so it ends the server by the note alone.
  await start().disposeAndroidAdb()
  await vi.waitFor(async () => expect(await readProcessStartIdentity(left)).toEqual({ state: 'missing' }))
})

// Here devices hangs for 30 seconds, longer than the test may take, until a start-server has
// succeeded. The first start-server fails and only the second one works.
test('a server that has to start first is waited for, once for all who ask', async () => {
  await writeAdb(
    'bin/adb',
    `case "$1" in
    start-server) if [ -e ${home}/tried ]; then touch ${home}/up; else touch ${home}/tried; echo 'cannot connect to daemon' >&2; exit 1; fi;;
    devices) [ -e ${home}/up ] || exec sleep 30; printf 'List of devices attached\\nA device\\n';;
  esac`,
  )
  const adb = createAdbProgram(options())
  const list = createDeviceList(adb, log)
  const [first, second] = await Promise.all([list(), list()])
  expect(first).toEqual([{ device_serial: 'A', state: 'device' }])
  // It is the very same array, so both callers shared one run.
  expect(second).toBe(first)
  // One failed start and one that worked, for both callers together.
  expect((await calls()).filter((call) => call === 'bin start-server')).toHaveLength(2)
}, 20_000)

test('a line of adb without a state has an unknown one', () => {
  const text = `* daemon started successfully
List of devices attached
A1   device usb:1-2 product:p model:Pixel_9 device:d transport_id:3 other:x

B2
`
  // The unknown key other is left out, and so are the lines before the devices and the empty one.
  const details = { usb: '1-2', product: 'p', model: 'Pixel_9', device: 'd', transport_id: '3' }
  expect(parseDevices(text)).toEqual([
    { device_serial: 'A1', state: 'device', ...details },
    { device_serial: 'B2', state: 'unknown' },
  ])
})

/**
 * Names the devices in order: "device offline" gives A as device and B as offline.
 */
const devices = (states: string) =>
  states.split(' ').map((state, index) => ({ device_serial: 'ABC'[index] ?? '', state }))

// A single letter is the serial of the chosen device, anything else the code of the error. Without
// a wanted serial, one ready device wins over an unauthorized one, two are too many, and
// unauthorized is reported before offline. With one, only the state of that device counts.
test.each([
  ['device unauthorized', null, 'A'],
  ['device device', null, 'MULTIPLE_DEVICES'],
  ['offline unauthorized', null, 'DEVICE_UNAUTHORIZED'],
  ['offline', null, 'DEVICE_OFFLINE'],
  ['recovery', null, 'NO_DEVICE'],
  ['device device', 'B', 'B'],
  ['device offline', 'B', 'DEVICE_OFFLINE'],
  ['device recovery', 'B', 'NO_DEVICE'],
  ['device', 'C', 'NO_DEVICE'],
])('of devices that are %s, %s leads to %s', (states, serial, expected) => {
  const found = () => resolveTargetDevice(devices(states), serial)
  if (expected.length === 1) expect(found().device_serial).toBe(expected)
  else expect(found).toThrow(expect.objectContaining({ code: expected }))
  // The classification has to agree with the choice: null where a device is found, otherwise the
  // same code.
  const { issue } = classifyConfiguredDeviceIssue(devices(states), serial)
  expect(issue).toBe(expected.length === 1 ? null : expected)
})

test('the app in front is found in what each version of Android prints', () => {
  // The second text has a focused window without an activity in its name, so the answer has to
  // come from mFocusedApp.
  const record = 'ActivityRecord{1 u0 com.a/.Main t7}'
  for (const text of [
    'mCurrentFocus=Window{1 u0 com.a/.Main}',
    `mCurrentFocus=Window{1 u0 StatusBar}\nmFocusedApp=${record}`,
    `  topResumedActivity=${record}`,
    `  mResumedActivity: ${record}`,
  ]) {
    expect(parseFocusedComponent(text)).toEqual({ package: 'com.a', activity: '.Main' })
  }
  expect(parseFocusedComponent('mCurrentFocus=null')).toBeNull()
})

test('only the published tools are put in place', async () => {
  // The content of adb is 3000 bytes long, which the size at the end is compared with.
  const archive = await zip([
    { name: 'platform-tools/adb', content: 'adb'.repeat(1000), mode: 0o100755 },
    { name: 'platform-tools/fastboot', content: '' },
  ])
  const sha1 = createHash('sha1').update(archive).digest('hex')
  const prepare = (digest: string) =>
    preparePlatformTools({
      ...{ folder: home, key: 'linux-x64', downloads: { 'linux-x64': { address: 'https://a.test/', sha1: digest } } },
      fetch: async () => new Response(archive),
    })
  await prepare(sha1)
  const adb = path.join(home, 'linux-x64/adb')
  // Only adb is unpacked, without fastboot, and it can be executed. The mask removes the bits for
  // the file type.
  expect([await fs.readdir(path.dirname(adb)), (await fs.stat(adb)).mode & 0o777]).toEqual([['adb'], 0o755])
  await expect(prepare('other')).rejects.toThrow('not the published ones')
  // The archive with the wrong digest has left the earlier adb in place.
  expect((await fs.stat(adb)).size).toBe(3000)
})

// The second answer has an empty body, so its stated length alone has to be enough to refuse it.
// The third never answers and fails only when its signal aborts, here after 20 ms.
test.each([
  [async () => new Response('', { status: 503 }), 'download failed HTTP 503'],
  [async () => new Response('', { headers: { 'content-length': '999999999' } }), 'download is too large'],
  [
    (_: unknown, { signal }: { signal: AbortSignal }) =>
      new Promise<Response>((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason))),
    'download timed out after 20ms',
  ],
])('a download that %s fails with a reason', async (fetch, message) => {
  await expect(downloadPlatformToolsZip('https://a.test/', fetch as never, 20)).rejects.toThrow(message)
})
