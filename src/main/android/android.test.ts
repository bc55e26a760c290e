/*
 * Drives the Android module through the adb program against a scripted phone: the phone answers
 * shell commands from a shared table, and the tests check both what the module returns and which
 * commands reached the phone. Where adb can't be run, the whole suite is skipped. One phone, one
 * module and one settings folder serve all the tests, so a changed UI dump or default device is
 * put back before its test ends.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { deflateSync } from 'node:zlib'
import { androidChannels } from '@marnu/maker-shared/channels'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { createSmallSettings } from '../foundation/settings'
import { type Android, createAndroid } from './index'
import { connectPhone, type Phone } from './phone.testing'

/**
 * execFileSync throws when adb is missing or fails, and that counts as having none.
 */
const hasAdb = (() => {
  try {
    return execFileSync('adb', ['version']).length > 0
  } catch {
    return false
  }
})()

const SCREEN = { width: 1080, height: 2400 }
/** The head of a PNG, and more than fits into one piece. */
const picture = () => {
  const bytes = Buffer.alloc(700_000, deflateSync('x'))
  // In latin1 the \x89 stays one byte; as UTF-8 it would become two and shift the rest of the
  // signature.
  bytes.write('\x89PNG\r\n\x1a\n', 'latin1')
  // Eight bytes of signature, four of chunk length and four of chunk type come first in a PNG, so
  // the width lies at 16 and the height at 20.
  bytes.writeUInt32BE(SCREEN.width, 16)
  bytes.writeUInt32BE(SCREEN.height, 20)
  return bytes
}
/**
 * The entities have to be decoded (&#74; is "J"), and the words that uiautomator prints right
 * behind the closing tag must not spoil the parsing.
 */
const TREE = `<?xml version='1.0'?><hierarchy rotation="0"><node text="" class="android.widget.FrameLayout" bounds="[0,0][1080,2400]">
<node text="Tom &amp; &#74;erry" resource-id="a:id/b" class="android.widget.Button" clickable="true" bounds="[10,20][30,40]" /></node></hierarchy>UI hierchary dumped to: /dev/tty`

const caller = { sessionId: 'a' }
/**
 * Looked up anew for each command, so a test can change an entry while the phone stays connected.
 */
let shown: Record<string, string | Buffer | undefined>

describe.skipIf(!hasAdb)('a phone', () => {
  let phone: Phone
  let android: Android
  let home: string
  // The handlers that the module gives to its router, by name, so that tests can call them as the
  // settings would.
  const requests = new Map<string, (...args: unknown[]) => unknown>()
  beforeAll(async () => {
    // The keys must equal the command lines as they arrive at the phone, quotes included.
    shown = {
      'wm size': 'Physical size: 1080x2400\n',
      'wm density': 'Physical density: 420\n',
      'dumpsys window displays': '  mCurrentFocus=Window{1a2b u0 com.shop/com.shop.Main}\n',
      "screencap '-p'": picture(),
      "uiautomator 'dump' '/dev/tty'": TREE,
    }
    phone = await connectPhone((command) => shown[command])
    home = await fs.mkdtemp(path.join(os.tmpdir(), 'marnu-android-'))
    const log = { debug() {}, info() {}, warn() {}, error() {} }
    android = createAndroid({
      settings: createSmallSettings({ userDataDir: home, ownerDir: () => null }).android,
      router: {
        serve(_: unknown, handlers: { android: Record<string, never> }) {
          for (const [name, handler] of Object.entries(handlers.android)) requests.set(name, handler)
          return () => {}
        },
      } as never,
      ...{
        userDataDir: home,
        resourcesDir: home,
        fetch,
        environment: async () => phone.env,
        // Without rows, a search for a started adb server finds no process that could be noted.
        scanProcesses: async () => ({ rows: [] }),
        onSetUp() {},
        log: log as never,
      },
    })
  }, 30_000)
  // The module goes first, while its phone and its folder are still there.
  afterAll(async () => {
    await android.dispose()
    await phone.close()
    await fs.rm(home, { recursive: true, force: true })
  })

  test('tells what it shows', async () => {
    const state = await android.readState({}, caller)
    // toMatchObject compares the length of arrays too: the outer FrameLayout, which has neither
    // text nor id, must not be among the nodes.
    expect(state).toMatchObject({
      ...{ device_serial: phone.serial, screen: { ...SCREEN, density: 420 } },
      current_app: { package: 'com.shop', activity: 'com.shop.Main' },
      nodes: [{ text: 'Tom & Jerry', resource_id: 'a:id/b', clickable: true, bounds: [10, 20, 30, 40] }],
    })
    // All 700,000 bytes have to arrive unchanged, in the answer as well as in the stored file.
    expect(Buffer.from(state.screenshot_base64, 'base64').equals(picture())).toBe(true)
    expect((await fs.stat(state.screenshot_file_path)).size).toBe(700_000)
  })

  test('does what it is told, and nothing that its shell would read otherwise', async () => {
    const since = phone.commands.length
    await android.swipe({ start: { x: 1, y: 2 }, end: { x: 3.4, y: 4 } }, caller)
    await android.inputText({ text: 'two words' }, caller)
    expect((await android.pressKey({ key: 'back' }, caller)).key_code).toBe(4)
    await android.launchApp({ package: 'com.shop' }, caller)
    await android.launchApp({ package: 'com.shop', activity: '.Main' }, caller)
    // Commands that start with "wm" are left out: a swipe asks for the screen's size only if no
    // look is remembered, which depends on the test before. The 3.4 arrives as 3, and 300 is the
    // default duration.
    expect(phone.commands.slice(since).filter((command) => !command.startsWith('wm'))).toEqual([
      'input swipe 1 2 3 4 300',
      'input text two%swords',
      'input keyevent 4',
      'monkey -p com.shop -c android.intent.category.LAUNCHER 1',
      'am start -n com.shop/.Main',
    ])
    const before = phone.commands.length
    // The first three hold characters that aren't allowed, "100%s" has only allowed ones but would
    // be typed as "100 ", and the empty text has nothing to type.
    for (const text of ['a;b', 'a\nb', '$(x)', '100%s', '']) {
      await expect(android.inputText({ text }, caller)).rejects.toMatchObject({ code: 'ANDROID_DRIVER_ERROR' })
    }
    await expect(android.launchApp({ package: 'com.shop;reboot' }, caller)).rejects.toThrow(
      'Invalid Android package name',
    )
    await expect(android.pressKey({ key: 'constructor' }, caller)).rejects.toThrow('Unsupported Android key')
    // Compared before the last swipe, because checking its points may itself ask the phone for its
    // size.
    expect(phone.commands.length).toBe(before)
    // Rows run from 0 to 2399, so 2400 is the first one outside.
    await expect(android.swipe({ start: { x: 1, y: 2400 }, end: { x: 1, y: 1 } }, caller)).rejects.toThrow(
      'not on the screen',
    )
  })

  test('a failure that the phone only prints is one', async () => {
    // The phone reports this as ordinary output, so the module has to recognize the failure by its
    // words.
    shown['monkey -p com.none -c android.intent.category.LAUNCHER 1'] = '** No activities found to run, monkey aborted.'
    await expect(android.launchApp({ package: 'com.none' }, caller)).rejects.toThrow('monkey aborted')
    const tree = shown["uiautomator 'dump' '/dev/tty'"]
    // A failed dump doesn't make the look fail: readState still resolves and carries the reason in
    // ui_dump_error.
    shown["uiautomator 'dump' '/dev/tty'"] = 'ERROR: could not get idle state.'
    expect((await android.readState({}, caller)).ui_dump_error).toBe('uiautomator dump did not return XML')
    shown["uiautomator 'dump' '/dev/tty'"] = tree
  })

  test('the settings hear which device agents use, and why they can’t', async () => {
    // toEqual compares the order as well, so the handlers must be declared in the order of the
    // channels.
    expect(Object.keys(androidChannels.android)).toEqual([...requests.keys()])
    expect(await requests.get('status')?.()).toMatchObject({
      ...{ adb_available: true, issue: null, default_device_serial: phone.serial },
      devices: [{ device_serial: phone.serial, state: 'device', model: 'Test' }],
    })
    // A serial that isn't connected is stored all the same, and the status that comes back tells
    // what is wrong with it.
    expect(await requests.get('setDefaultDevice')?.(undefined, 'gone')).toMatchObject({
      ...{ issue: 'NO_DEVICE', error: 'Default Android device is not connected: gone' },
      configured_default_device_serial: 'gone',
    })
    // The connected phone is not used instead of the chosen one that is gone.
    await expect(android.readState({}, caller)).rejects.toMatchObject({
      code: 'NO_DEVICE',
      message: 'Device not found: gone',
    })
    await requests.get('setDefaultDevice')?.(undefined, null)
  })
})
