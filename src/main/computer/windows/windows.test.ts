import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { createLogger } from '../../foundation/logger'
import { makeTestDir } from '../../foundation/testProcesses'
import type { RunProcess } from '../driver/process'
import { parseAtContextCatalogRequest, readAtDesktopWindows } from './atContext'
import { commandContainsSameOrChildPath, filterEnrichedWindows } from './filter'
import { findWorkspaceRootFromPath, inferWindowIdentity } from './identity'
import { createMentionedWindows } from './mentions'
import { parsePosixProcesses, parseWindowsProcesses } from './processes'
import { createWin32Windows, shouldUseWindowsWin32FallbackAfterError } from './win32'

const log = createLogger('test')

test.each([
  ['node --root=/work/app/src', '/work/app', 'linux', true],
  ['node "/work/app"', '/work/app/', 'linux', true],
  ['node /work/application /work/app', '/work/app', 'linux', true],
  ['node /work/application', '/work/app', 'linux', false],
  ['node /else/work/app', '/work/app', 'linux', false],
  ['C:\\Work\\App\\run.cmd', 'c:\\work\\App', 'win32', true],
  ['', '/work/app', 'linux', false],
] as const)('%j names %s on %s: %s', (command, root, platform, isNamed) => {
  expect(commandContainsSameOrChildPath(command, root, platform)).toBe(isNamed)
})

test.each([
  [{ app_name: 'Google Chrome', title: 'News' }, 'browser', 0.7],
  [{ app_name: 'Electron', title: 'vite' }, 'electron-dev', 0.75],
  [{ app_name: 'Shell', title: 'npm test' }, 'node-dev', 0.65],
  [{ app_name: 'Chromecast', title: 'Nodes' }, 'unknown', 0],
])('%j is %s', async (window, kind, confidence) => {
  expect(await inferWindowIdentity(window, undefined, new Map())).toMatchObject({ kind, confidence })
})

test('a file belongs to the nearest repository, else to the outermost package', async () => {
  const home = makeTestDir()
  // So deep that nothing above the test's folder counts.
  const root = path.join(home, '1/2/3/4/5')
  const inner = path.join(root, 'a/pkg')
  fs.mkdirSync(path.join(inner, 'src'), { recursive: true })
  for (const folder of ['a', 'a/pkg']) fs.writeFileSync(path.join(root, folder, 'package.json'), '{}')
  const find = () => findWorkspaceRootFromPath(path.join(inner, 'src/main.ts'), new Map())
  expect(await find()).toBe(path.join(root, 'a'))
  fs.mkdirSync(path.join(inner, '.git'))
  expect(await find()).toBe(inner)
  fs.rmSync(home, { recursive: true })
})

test('processes are read from what either system says', () => {
  const mac = '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'
  expect(parsePosixProcesses(`    1     0 /sbin/init\n  42   1 ${mac} --type=x\nPID PPID\n`)).toEqual([
    { pid: 1, name: 'init', command: '/sbin/init', executable: '/sbin/init' },
    { pid: 42, parent_pid: 1, name: 'Google Chrome', command: `${mac} --type=x`, executable: mac },
  ])
  expect(
    parseWindowsProcesses('{"ProcessId":7,"ParentProcessId":0,"Name":null,"CommandLine":"\\"C:\\\\a b\\\\c.exe\\" x"}'),
  ).toEqual([{ pid: 7, name: 'c.exe', command: '"C:\\a b\\c.exe" x' }])
  expect(parseWindowsProcesses(' ')).toEqual([])
  expect(() => parseWindowsProcesses('Access denied')).toThrow('PowerShell process snapshot returned invalid JSON')
})

test('a list of windows is narrowed down by what is known of their programs', () => {
  const process = { pid: 7, name: 'code', command: '/usr/bin/code /work/app' }
  const windows = [
    { window_id: 1, pid: 7, title: 'main.ts', app_name: 'Code', process, is_on_screen: false },
    { window_id: 2, pid: 8, title: 'Inbox', app_name: 'Mail' },
  ]
  const ids = (filter: object, options?: object) =>
    filterEnrichedWindows(windows, filter, options).map(({ window_id }) => window_id)
  expect(ids({})).toEqual([1, 2])
  expect(ids({ query: ' MAIN ' })).toEqual([1])
  expect(ids({ workspace_root: '/work' })).toEqual([1])
  expect(ids({ process_name: 'mail.exe' })).toEqual([2])
  // The driver has looked at these two.
  expect(ids({ pid: 8, on_screen_only: true })).toEqual([1, 2])
  expect(ids({ pid: 7, on_screen_only: true }, { applyDriverSideFilters: true })).toEqual([])
})

const DRIVER_IS_LATE = new Error('list_windows timed out after 5000ms')

test.each([
  ['win32', 'list_windows', DRIVER_IS_LATE, true],
  ['linux', 'list_windows', DRIVER_IS_LATE, false],
  ['win32', 'click', DRIVER_IS_LATE, false],
  ['win32', 'list_apps', new Error('timed out after 5ms: Transport closed'), false],
  ['win32', 'list_apps', new Error('Access denied'), false],
] as const)('on %s %s after %s lists the windows itself: %s', (platform, tool, error, isUsed) => {
  expect(shouldUseWindowsWin32FallbackAfterError(tool, error, platform)).toBe(isUsed)
})

test('Windows lists its windows when the driver is late, and the failure of the driver stays in sight', async () => {
  const answer = {
    windows: [{ hwnd: 5, pid: 7, title: 'Notes', x: 1, y: 2, width: 3, height: 4, minimized: false }],
    processes: { ProcessId: 7, Name: 'notepad', ExecutablePath: 'C:\\notepad.exe' },
  }
  const run = vi.fn<RunProcess>(async () => ({ stdout: JSON.stringify(answer), stderr: '', exitCode: 0 }))
  const readProcesses = async () => ({ available: false, processes: new Map() })
  const win32 = createWin32Windows({ run, platform: 'win32', readScript: async () => 'script', readProcesses, log })
  expect(await win32.tryInstead('list_windows', { process_name: 'notepad' }, DRIVER_IS_LATE)).toMatchObject({
    degraded: true,
    windows: [{ window_id: 5, pid: 7, title: 'Notes', process: { name: 'notepad' } }],
  })
  expect(await win32.tryInstead('list_apps', {}, DRIVER_IS_LATE)).toMatchObject({
    apps: [{ pid: 7, name: 'notepad', window_count: 1, windows: [{ hwnd: 5 }] }],
  })
  run.mockResolvedValue({ stdout: '', stderr: 'no PowerShell', exitCode: 1 })
  await expect(win32.tryInstead('list_windows', {}, DRIVER_IS_LATE)).rejects.toBe(DRIVER_IS_LATE)
})

test('while names are typed the driver is asked once, and on macOS only when it may look', async () => {
  const run = vi.fn<RunProcess>(async () => ({ stdout: '{"windows":[]}', stderr: '', exitCode: 0 }))
  const options = { run, findCommand: async () => 'cua-driver', win32: { listWindows: vi.fn() } }
  const status = (accessibility: string) => async () => ({
    installed: true,
    permissionState: { status: 'missing' as const, accessibility },
  })
  const onMac = createMentionedWindows({ ...options, platform: 'darwin', readStatus: status('missing') })
  expect(await onMac()).toEqual({ ok: true, windows: [] })
  expect(run).not.toHaveBeenCalled()
  const list = createMentionedWindows({ ...options, platform: 'linux', readStatus: status('') })
  await list()
  await list()
  expect(run).toHaveBeenCalledTimes(1)
})

test('a message can name each window of another program once', () => {
  const window = { pid: 7, window_id: 1, app_name: 'Mail', title: 'Inbox' }
  const windows = [
    window,
    window,
    { ...window, window_id: 2, is_minimized: true },
    { ...window, window_id: 3, pid: 0 },
    { ...window, window_id: 4, pid: 99 },
    { ...window, window_id: 5, app_name: 'Marnu' },
    { ...window, window_id: 6, title: '' },
    { pid: 8, hwnd: 7, title: 'Plain' },
    { ...window, window_id: 8, title: 'Br\uFFFDken' },
  ]
  expect(readAtDesktopWindows({ windows }, '', 40, 99)).toEqual([
    { windowId: 1, pid: 7, appName: 'Mail', title: 'Inbox' },
    { windowId: 7, pid: 8, appName: 'PID 8', title: 'Plain' },
    { windowId: 8, pid: 7, appName: 'Mail', title: 'Mail' },
  ])
  expect(readAtDesktopWindows({ windows }, 'inb', 40, 99)).toHaveLength(1)
  expect(readAtDesktopWindows('nothing', '', 40)).toEqual([])
})

test.each([
  [{}, 40],
  [{ limit: '7' }, 7],
  [{ limit: 0 }, undefined],
  [{ limit: 51 }, undefined],
  [{ limit: 2.5 }, undefined],
  ['text', undefined],
])('a page that asks for %j gets at most %s', (asked, limit) => {
  expect(parseAtContextCatalogRequest(asked)?.limit).toBe(limit)
})
