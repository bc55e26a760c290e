/*
 * Tests the permission guide from its small readers up to whole showings. The readers get plain
 * objects in the shape of window lists and accessibility trees. The showings run against a fake
 * shell and router, with real files in a temporary folder, and small bash scripts play the native
 * coach over its standard streams. The last test counts how often the coach is built.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { DriverStatus } from '@marnu/maker-shared/channels'
import { expect, test, vi } from 'vitest'
import { createLogger } from '../../foundation/logger'
import { makeTestDir } from '../../foundation/testProcesses'
import { createDragState } from './dragState'
import { createPermissionGuide, type PermissionGuideOptions } from './index'
import { buildMacComputerPermissionGuideHelperBinary, startNativeCoach } from './nativeCoach'
import { PANES, parseComputerPermissionGrantRequest } from './panes'
import { computeComputerPermissionGuideBounds } from './placement'
import {
  detectPermissionPane,
  findComputerUseSwitchTarget,
  findSystemSettingsWindowBounds,
  readCheckboxValue,
} from './systemSettings'

const log = createLogger('test')

// No request at all is valid and means no guide, while an unknown key, a wrong type or an address
// that is not one of the panes refuses the whole request with null.
test.each([
  [undefined, { showGuide: false }],
  [
    { showGuide: true, openedPaneUrl: PANES.accessibility },
    { showGuide: true, openedPaneUrl: PANES.accessibility },
  ],
  [{ showGuide: 'yes' }, null],
  [{ showGuide: true, more: 1 }, null],
  [{ openedPaneUrl: 'https://example.com' }, null],
  ['text', null],
])('a page that asks with %j gets %j', (asked, request) => {
  expect(parseComputerPermissionGrantRequest(asked)).toEqual(request)
})

const bounds = { x: 100, y: 50, width: 700, height: 600 }

// Of the entries for the settings app, those that are too narrow, on a higher layer or off screen
// are passed over, and the plain one of 900 by 600 is left.
test('the window of the system settings is found in any language, and not its menus', () => {
  const settings = { app_name: 'System Settings', title: '', bounds: { ...bounds, width: 900 } }
  const windows = [
    { app_name: 'Mail', title: 'System', bounds },
    { ...settings, bounds: { ...bounds, width: 300 } },
    { ...settings, layer: 25 },
    { ...settings, is_on_screen: false },
    settings,
  ]
  expect(findSystemSettingsWindowBounds({ windows })).toEqual(settings.bounds)
  // A named one wins, though it is smaller.
  const named = { app_name: '系统设置', title: '隐私与安全性', bounds }
  expect(findSystemSettingsWindowBounds({ windows: [...windows, named] })).toEqual(bounds)
})

// The result is the middle of the switch, counted from the corner of the window: the frame at 700,
// 290 with 40 by 20 has its middle at 720, 300, and less the window's 100, 50 that is 620, 250.
test('the switch of the driver is the one with exactly its name', () => {
  const windows = [{ app_name: 'System Settings', title: 'Accessibility', bounds }]
  const row = (label: string, y: number) => ({
    label,
    role: 'AXCheckBox',
    value: 0,
    frame: { x: 700, y, w: 40, h: 20 },
  })
  const find = (...elements: object[]) => findComputerUseSwitchTarget({ windows }, { title: 'Accessibility', elements })
  expect(find(row('CuaDriver Helper', 90), row('CuaDriver', 290))).toEqual({
    x: 620,
    y: 250,
    enabled: false,
    permission: 'accessibility',
  })
  // The window ends at 50 + 600 = 650, so a switch at 900 lies below it, scrolled out of view, and
  // gives no target.
  expect(find(row('CuaDriver', 900))).toBeUndefined()
  expect(find()).toBeUndefined()
  expect(detectPermissionPane({ rows: [{ label: 'Screen & System Audio Recording' }] })).toBe('screenRecording')
})

// Case and surrounding spaces do not matter, a value that says nothing gives way to `selected`,
// and null means that the state is unknown, which is not the same as off.
test.each([
  [{ value: 'CHECKED ' }, true],
  [{ value: 'maybe', selected: 0 }, false],
  [{}, null],
])('a switch that says %j is %s', (element, isOn) => {
  expect(readCheckboxValue(element)).toBe(isOn)
})

// The settings reach up to the right edge of the screen, so there is no room beside them; the
// guide is pushed back until it ends exactly at 1000.
test('the guide stands at the settings, and never beyond the screen', () => {
  const area = { x: 0, y: 0, width: 1000, height: 800 }
  const { x, width } = computeComputerPermissionGuideBounds({ x: 500, y: 100, width: 500, height: 600 }, area)
  expect(x + width).toBe(1000)
})

const status = (accessibility: string, screenRecording = 'missing'): DriverStatus => ({
  installed: true,
  permissionState: {
    status: accessibility === 'granted' && screenRecording === 'granted' ? 'granted' : 'missing',
    accessibility,
    screenRecording,
  },
})

/**
 * By default there is no helper program, so the guide falls back to its own window, and a fresh
 * probe finds both permissions missing. The observer's ten seconds keep it from ticking during a
 * test. `more` comes last and replaces any of these.
 */
function openGuide(folder: string, more: Partial<PermissionGuideOptions> = {}) {
  const pushed: string[] = []
  const opened: string[] = []
  const windows = vi.fn(async () => ({ on: () => () => {}, isAlive: () => true, close: async () => {} }))
  const guide = createPermissionGuide({
    platform: 'darwin',
    shell: {
      opener: { openExternal: async (address: string) => void opened.push(address) },
      windows: { open: windows },
    } as unknown as PermissionGuideOptions['shell'],
    router: { push: ({ name }) => void pushed.push(name.replace('maker:computer:permission-guide-', '')) },
    readStatus: async () => status('missing'),
    grant: { stop: () => {} },
    drags: createDragState(path.join(folder, 'drags.json'), log),
    locator: { locate: async () => ({ status: 'missing' }), readScreen: async () => bounds, close: () => {} },
    findHelper: async () => Promise.reject(new Error('there is none')),
    startCoach: startNativeCoach,
    log,
    observeMs: 10_000,
    ...more,
  })
  return { guide, pushed, opened, windows }
}

test('without the native coach a window of ours leads from one permission to the next, and closes with the last', async () => {
  const folder = makeTestDir()
  const { guide, opened, windows, pushed } = openGuide(folder)
  await guide.show(status('missing'))
  expect(windows).toHaveBeenCalledTimes(1)
  // This status carries no permission state, so the guide probes by itself, hears 'missing' and
  // stays open.
  await guide.refresh({ installed: true })
  expect(guide.isOpen()).toBe(true)
  await guide.refresh(status('granted'))
  // The accessibility pane appears once although it was reported missing twice: a pane already
  // opened is not opened again.
  expect(opened).toEqual([PANES.accessibility, PANES.screenRecording])
  await guide.refresh(status('granted', 'granted'))
  expect(guide.isOpen()).toBe(false)
  expect(pushed).not.toContain('cancelled')
  fs.rmSync(folder, { recursive: true })
})

test('the native coach is told of each change, and the guide ends with it', async () => {
  const folder = makeTestDir()
  const program = path.join(folder, 'coach')
  const heard = path.join(folder, 'heard')
  // The script attaches, reports two drags and then writes down what it is told until the second
  // drag shows up in it. Its exit after attaching is what cancels the guide.
  fs.writeFileSync(
    program,
    `#!/bin/bash
echo '{"type":"attached"}'
echo '{"type":"drag-ended","permission":"accessibility","operation":16}'
echo '{"type":"drag-ended","permission":"screenRecording","operation":1}'
while read -r line; do echo "$line" >> '${heard}'; case "$line" in *'"draggedScreenRecording":true'*) exit;; esac; done
`,
    { mode: 0o755 },
  )
  const { guide, pushed, windows } = openGuide(folder, { findHelper: async () => program })
  await guide.show(status('missing'))
  await vi.waitFor(() => expect(pushed).toContain('cancelled'))
  // Operation 16 lacks the copy bit and is not remembered, operation 1 has it. So only the screen
  // recording flag turns true, both in what the coach hears and in the file.
  expect(fs.readFileSync(heard, 'utf8')).toContain('"draggedAccessibility":false,"draggedScreenRecording":true')
  expect(JSON.parse(fs.readFileSync(path.join(folder, 'drags.json'), 'utf8'))).toEqual({
    accessibility: false,
    screenRecording: true,
  })
  expect(windows).not.toHaveBeenCalled()
  fs.rmSync(folder, { recursive: true })
})

test('a native coach that never stands beside the settings gives way', async () => {
  const folder = makeTestDir()
  const program = path.join(folder, 'coach')
  // It stays alive but never says that it is attached, so the time limit has to act and not the
  // exit. With `exec` the sleep takes the place of the shell, and no child is left over when the
  // process is ended.
  fs.writeFileSync(program, '#!/bin/bash\nexec sleep 60\n', { mode: 0o755 })
  const { guide, pushed } = openGuide(folder, { findHelper: async () => program, attachLimitMs: 50 })
  await guide.show(status('missing'))
  await vi.waitFor(() => expect(pushed).toContain('cancelled'))
  expect(guide.isOpen()).toBe(false)
  fs.rmSync(folder, { recursive: true })
})

test('who works on the app builds the coach once for each state of its source', async () => {
  const folder = makeTestDir()
  const source = path.join(folder, 'computer/tovra-macos-computer-permission-guide-helper.swift')
  // Stands in for the compiler: the last argument is taken as the path of the output, and a file
  // is written there.
  const run = vi.fn(async (_: string, args: readonly string[]) => {
    fs.writeFileSync(args.at(-1) ?? '', 'built')
    return { stdout: '', stderr: '', exitCode: 0 }
  })
  const build = () =>
    buildMacComputerPermissionGuideHelperBinary({
      packaged: false,
      resourcesDir: folder,
      userDataDir: folder,
      run,
      log,
    })
  await expect(build()).rejects.toThrow(`source missing at ${source}`)
  fs.mkdirSync(path.dirname(source))
  fs.writeFileSync(source, 'one')
  // The same source gives the same path, and the second call finds the program already built.
  // Changed content, as below, needs a new run.
  expect(await build()).toBe(await build())
  expect(run).toHaveBeenCalledTimes(1)
  fs.writeFileSync(source, 'two')
  await build()
  expect(run).toHaveBeenCalledTimes(2)
  fs.rmSync(folder, { recursive: true })
})
