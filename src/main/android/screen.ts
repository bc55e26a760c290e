/*
 * Reads through adb what a device shows: its size, a picture, the focused app and the tree of
 * things on the screen. `readState` takes these steps one after the other; the first three have to
 * succeed, while a failed tree only becomes an error text in the result. Pictures and trees go
 * through `keep`, which writes them to the artifacts folder and lets old files be removed there.
 * The time of the last cleaning is the one thing remembered between calls.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { AdbResult } from './adbProgram'
import { ARTIFACT_CLEANING_MS, ARTIFACTS_KEPT_MS } from './limits'
import { AndroidDriverError, type DeviceState, type FocusedComponent, type Screen, type UiNode } from './types'
import { parseUiNodes } from './uiNodes'

/** Runs a command on one device. */
export type OnDevice = (serial: string, args: readonly string[], isBinary?: boolean) => Promise<AdbResult>

const PNG_START = 137
/**
 * Skips as little of the line as it can, then takes what stands on both sides of a slash:
 * `Window{1a2b u0 com.a.b/.Main}` gives `com.a.b` and `.Main`.
 */
const COMPONENT = String.raw`[^\n]{0,200}?\s([\w.$]+)\/([\w.$/]+)`
/**
 * The order is a ranking: a later pattern counts only if the earlier ones find nothing, wherever
 * in the text they would match.
 */
const FOCUSED = [
  new RegExp(`mCurrentFocus=${COMPONENT}\\}`),
  new RegExp(`mFocusedApp=${COMPONENT}`),
  new RegExp(`topResumedActivity=${COMPONENT}`),
  new RegExp(`ResumedActivity:${COMPONENT}\\s`),
]

/** The app that has the focus, from what "dumpsys" says of windows and activities. */
export function parseFocusedComponent(text: string): FocusedComponent | null {
  for (const pattern of FOCUSED) {
    const [, name, activity] = pattern.exec(text) ?? []
    if (name && activity) return { package: name, activity }
  }
  return null
}

interface ScreenOptions {
  readonly onDevice: OnDevice
  readonly artifactsDir: string
  readonly log: Pick<Logger, 'debug'>
}

/** What is to be seen on a device. */
export function createScreenReader({ onDevice, artifactsDir, log }: ScreenOptions) {
  // Kept in memory only, so a new reader looks for old files when it writes its first one.
  let cleanedAt = 0

  async function removeOld(): Promise<void> {
    const now = Date.now()
    if (now - cleanedAt < ARTIFACT_CLEANING_MS) return
    // Set before the first await, so that calls running at the same time don't clean as well. A
    // failed cleaning also waits for the next interval.
    cleanedAt = now
    try {
      for (const name of await fs.readdir(artifactsDir)) {
        const file = path.join(artifactsDir, name)
        // `lstat` looks at a link itself and not at its target, so links and folders stay.
        const status = await fs.lstat(file)
        if (status.isFile() && now - status.mtimeMs > ARTIFACTS_KEPT_MS) await fs.rm(file, { force: true })
      }
    } catch (error) {
      log.debug('Android adb artifact cleanup failed', { error: errorText(error) })
    }
  }

  async function keep(prefix: string, extension: string, content: string | Buffer): Promise<string> {
    await fs.mkdir(artifactsDir, { recursive: true, mode: 0o700 })
    // The folder has to exist by now, or listing it would fail. A failed cleaning is only logged,
    // and the new file is written all the same.
    await removeOld()
    // The random part keeps two files of the same millisecond apart.
    const file = path.join(artifactsDir, `${prefix}-${Date.now()}-${randomUUID().slice(0, 8)}.${extension}`)
    await fs.writeFile(file, content, { mode: 0o600 })
    return file
  }

  async function readScreenState(serial: string): Promise<Screen> {
    const size = await onDevice(serial, ['shell', 'wm', 'size'])
    // `Physical size: 1080x2400` gives 1080 and 2400. Without a size there is an error, whereas a
    // missing density below becomes null.
    const [, width, height] = /Physical size:\s*(\d+)x(\d+)/.exec(size.stdout) ?? []
    if (!width || !height)
      throw new AndroidDriverError('ANDROID_DRIVER_ERROR', 'Unable to parse adb shell wm size output')
    const { stdout } = await onDevice(serial, ['shell', 'wm', 'density'])
    const [, density] = /Physical density:\s*(\d+)/.exec(stdout) ?? []
    return { width: Number(width), height: Number(height), density: density ? Number(density) : null }
  }

  async function captureScreenshot(serial: string) {
    const { bytes = Buffer.alloc(0) } = await onDevice(serial, ['exec-out', 'screencap', '-p'], true)
    // A PNG has its width in bytes 16 to 19 and its height in bytes 20 to 23, so 24 bytes are the
    // least that can be read below. An empty answer already fails at the first byte.
    if (bytes[0] !== PNG_START || bytes.length < 24) {
      throw new AndroidDriverError('SCREENSHOT_FAILED', 'adb screencap did not return a PNG payload')
    }
    return {
      path: await keep('android-state', 'png', bytes),
      base64: bytes.toString('base64'),
      width: bytes.readUInt32BE(16),
      height: bytes.readUInt32BE(20),
    }
  }

  async function dumpUi(serial: string): Promise<{ readonly path: string; readonly nodes: readonly UiNode[] }> {
    const fail = (message: string) => new AndroidDriverError('UI_DUMP_FAILED', message)
    const { stdout } = await onDevice(serial, ['exec-out', 'uiautomator', 'dump', '/dev/tty']).catch((error) => {
      throw fail(errorText(error) || 'uiautomator dump failed')
    })
    // Whatever is printed before the XML declaration is cut off, for the kept file as well as for
    // the parser.
    const start = stdout.indexOf('<?xml')
    if (start < 0) throw fail('uiautomator dump did not return XML')
    const xml = stdout.slice(start)
    return { path: await keep('android-ui', 'xml', xml), nodes: parseUiNodes(xml) }
  }

  async function readFocused(serial: string): Promise<FocusedComponent | null> {
    // Both run at once, and their texts are joined in this order. If either fails, so does the
    // whole reading of the focus.
    const dumps = await Promise.all(
      [
        ['window', 'displays'],
        ['activity', 'activities'],
      ].map((what) => onDevice(serial, ['shell', 'dumpsys', ...what])),
    )
    return parseFocusedComponent(dumps.map(({ stdout }) => stdout).join('\n'))
  }

  return {
    readScreenState,
    /** All that an agent needs to go on. Without a tree of the things on it, the picture has to do. */
    async readState(serial: string): Promise<DeviceState> {
      const screen = await readScreenState(serial)
      const screenshot = await captureScreenshot(serial)
      const current = await readFocused(serial)
      // The `error` key exists only in this branch, and the result below is told apart by it.
      const ui = await dumpUi(serial).catch((error) => ({ nodes: [], path: undefined, error: errorText(error) }))
      return {
        device_serial: serial,
        // Turned as it is now: in these numbers one points at things.
        screen: { ...screen, width: screenshot.width, height: screenshot.height },
        current_app: current,
        screenshot_file_path: screenshot.path,
        screenshot_base64: screenshot.base64,
        screenshot_mime_type: 'image/png',
        nodes: ui.nodes,
        nodes_truncated: false,
        ...(ui.path && { raw_ui_dump_file_path: ui.path }),
        ...('error' in ui && { ui_dump_error: ui.error }),
      }
    },
  }
}
