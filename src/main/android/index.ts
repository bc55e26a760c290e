/*
 * Turns calls of agents and requests of the settings into adb commands on one device. A call
 * checks its input, picks the device by its serial, the default or the only ready one, and runs
 * through onDevice, which makes adb's failures into typed errors. Between calls it remembers the
 * size of the screen that each conversation saw last: readState stores it, swipe checks its points
 * against it, and each action drops it. The settings get a status object even where adb fails,
 * with the reason in it. Whoever creates it has to dispose it, which withdraws the handlers and
 * shuts down adb.
 */
import os from 'node:os'
import path from 'node:path'
import { androidChannels } from '@marnu/maker-shared/channels'
import { recordOf, textOf } from '@marnu/maker-shared/records'
import { LRUCache } from 'lru-cache'
import { requireString } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import type { OverrideSettingsFile } from '../foundation/overrideSettings'
import type { Router } from '../foundation/router'
import type { Logger } from '../foundation/types'
import type { AdbPlaces } from './adbCandidates'
import { createAdbProgram } from './adbProgram'
import { classifyConfiguredDeviceIssue, createDeviceList, resolveTargetDevice } from './devices'
import { assertActivityName, assertOnScreen, assertPackageName, escapeAdbText, keyCodeOf } from './input'
import { CALL_MS } from './limits'
import type { ScanProcesses } from './ownServer'
import { platformToolsIn, platformToolsKey, preparePlatformTools } from './platformTools'
import { createScreenReader, type OnDevice } from './screen'
import {
  type Android,
  type AndroidCaller,
  AndroidDriverError,
  type AndroidErrorCode,
  type AndroidSettings,
  type AndroidStatus,
  type DeviceState,
  type Point,
} from './types'

export { KEY_NAMES } from './input'
export * from './types'

/**
 * The duration of a swipe, in milliseconds, if the caller names none.
 */
const SWIPE_MS = 300
/**
 * Beyond this many pairs of conversation and device, the one unused for longest is forgotten; its
 * next swipe just asks the phone for the size again.
 */
const REMEMBERED_STATES = 50

export interface AndroidOptions {
  readonly settings: Pick<OverrideSettingsFile<AndroidSettings>, 'read' | 'write' | 'invalidateIfChanged'>
  readonly router: Pick<Router, 'serve'>
  readonly userDataDir: string
  readonly resourcesDir: string
  readonly fetch: typeof globalThis.fetch
  /** What the user's programs find in a terminal. */
  readonly environment: () => Promise<AdbPlaces['env']>
  readonly scanProcesses: ScanProcesses
  /** The user has set up something of it. */
  readonly onSetUp: () => void
  readonly log: Logger
}

/** Android devices that are connected to this computer, by way of adb. */
export function createAndroid(options: AndroidOptions): Android {
  const { settings, router, userDataDir, resourcesDir, fetch, environment, scanProcesses, onSetUp, log } = options
  const preparedDir = platformToolsIn(userDataDir)
  // Looks for a change of the file before each read, so a default device that was changed
  // elsewhere counts from the next call on.
  const readSettings = () => {
    settings.invalidateIfChanged()
    return settings.read()
  }
  const places = async (): Promise<AdbPlaces> => ({
    ...{ platform: process.platform, arch: process.arch, home: os.homedir() },
    ...{ preparedDir, resourcesDir, adbVariable: process.env.TOVRA_ANDROID_ADB_PATH, env: await environment() },
  })
  const adb = createAdbProgram({
    ...{ readSettings, places, scanProcesses, log },
    serverNote: path.join(userDataDir, 'adb-server.json'),
  })
  const listDevicesRaw = createDeviceList(adb, log)
  // The one way to a device for actions and for the screen reader. A non-zero exit throws, with
  // stderr as the reason, else stdout, else "adb shell failed" or the like.
  const onDevice: OnDevice = async (serial, args, isBinary) => {
    const result = await adb.spawnAdb(['-s', serial, ...args], CALL_MS, isBinary)
    if (result.exitCode !== 0) throw explain(result.stderr.trim() || result.stdout.trim() || `adb ${args[0]} failed`)
    return result
  }
  const screen = createScreenReader({ onDevice, artifactsDir: path.join(userDataDir, 'artifacts', 'android'), log })
  /** What a conversation has seen of a device last. Whatever it does there makes it old. */
  const seen = new LRUCache<string, DeviceState['screen']>({ max: REMEMBERED_STATES })
  // The conversation is part of the key because another one may have looked at the same device at
  // another time.
  const keyOf = ({ sessionId }: AndroidCaller, serial: string) => `${sessionId} ${serial}`

  async function targetOf({ device_serial: wanted }: { readonly device_serial?: string | undefined }): Promise<string> {
    // A blank serial counts as none, so the default from the settings applies; if that is null
    // too, the only ready device is taken.
    const serial = wanted?.trim() || readSettings().defaultDeviceSerial
    return resolveTargetDevice(await listDevicesRaw(), serial).device_serial
  }

  /** Some commands fail without saying so by their exit code. */
  async function act(caller: AndroidCaller, serial: string, command: readonly string[]): Promise<string | null> {
    // Forgotten before the command runs, since even a failed command may have changed what the
    // device shows.
    seen.delete(keyOf(caller, serial))
    // adb joins these words and the phone's shell parses the result, so callers have to check or
    // escape any word that comes from outside before they pass it here.
    const { stdout, stderr } = await onDevice(serial, ['shell', ...command])
    const output = stdout.trim() || stderr.trim() || null
    // Catches "Error: ..." at the start of a line, a word ending in "Exception" anywhere, and
    // monkey's own message. The case matters.
    if (output && /^Error\b|Exception\b|monkey aborted/m.test(output)) throw explain(output)
    return output
  }

  // Has to run before act, which drops the remembered size.
  async function assertPoints(caller: AndroidCaller, serial: string, points: readonly Point[]): Promise<void> {
    const known = seen.get(keyOf(caller, serial))
    const size = known ?? (await screen.readScreenState(serial))
    // Nobody has looked how the device is held.
    const isLying = !known && points.some(({ x }) => x >= size.width)
    // An x that doesn't fit in the width is taken as a sign that the device lies on its side. On
    // 1080 x 2400, the point 1500, 500 is then checked against 2400 x 1080 and fits. Both points
    // share one size, so 500, 1500 in the same swipe is refused. A remembered size is taken as it
    // is.
    const turned = isLying ? { ...size, width: size.height, height: size.width } : size
    for (const point of points) assertOnScreen(point, turned)
  }

  function preparation({ source, command }: { source?: string; command?: string }, isReady?: boolean) {
    // Undefined where there is no adb to download for this computer. The status then names the
    // bare platform and architecture.
    const key = platformToolsKey(process.platform, process.arch)
    const ready = isReady ?? source !== 'fallback'
    return {
      ...{ supported: key !== undefined, ready, platform: key ?? `${process.platform}-${process.arch}` },
      ...(ready && command && { path: command }),
      ...(ready && source && { source }),
    }
  }

  // Throws if adb can't be found or asked; getAndroidStatusSummary makes an answer of that.
  async function status(): Promise<AndroidStatus> {
    const { defaultDeviceSerial: configured } = readSettings()
    const { command, source } = await adb.resolveAdbCommandForSpawn()
    // The version shown is the word behind a line that begins with "Version". The first line of
    // adb's answer has that word in lower case and further in, so it is used only if no such line
    // exists.
    const { stdout } = await adb.spawnAdb(['version'], CALL_MS)
    const devices = await listDevicesRaw()
    const ready = devices.filter(({ state }) => state === 'device')
    // A problem with the devices isn't a failure of adb: it is told in issue, and adb_available
    // stays true.
    const { issue, error } = classifyConfiguredDeviceIssue(devices, configured)
    return {
      ...{ adb_available: true, adb_path: command, adb_path_source: source },
      adb_preparation: preparation({ source, command }, true),
      version: /^Version (\S+)/m.exec(stdout)?.[1] ?? stdout.trim().split('\n', 1)[0] ?? null,
      devices,
      default_device_serial: configured ?? (ready.length === 1 ? (ready[0]?.device_serial ?? null) : null),
      configured_default_device_serial: configured,
      issue,
      ...(error && { error }),
    }
  }

  async function getAndroidStatusSummary() {
    try {
      return { ok: true as const, data: await status() }
    } catch (error) {
      // Asks once more which adb there is, because the failure may have come later than finding
      // it, and the settings can then still show its source.
      const found = await adb.resolveAdbCommandForSpawn().catch(() => undefined) // the failure is told already
      const data = {
        adb_preparation: preparation(found ?? {}, false),
        adb_path_source: found?.source ?? null,
        configured_default_device_serial: readSettings().defaultDeviceSerial,
      }
      // Errors that aren't the driver's own get the general code, so the settings always have one
      // to go by.
      const errorCode: AndroidErrorCode = error instanceof AndroidDriverError ? error.code : 'ANDROID_DRIVER_ERROR'
      return { ok: false as const, errorCode, message: errorText(error), data }
    }
  }
  // Both outcomes end in the same shape, so the settings needn't handle a failed look separately.
  const tellStatus = async (): Promise<AndroidStatus> => {
    const summary = await getAndroidStatusSummary()
    return summary.ok ? summary.data : failedAndroidStatus(summary)
  }

  const stop = router.serve(androidChannels, {
    android: {
      status: tellStatus,
      // The serial is stored without asking whether it is connected. The status told afterwards
      // shows that: an absent one gives NO_DEVICE. Null clears the choice.
      setDefaultDevice(_, serial) {
        settings.write(
          'defaultDeviceSerial',
          serial === null ? null : requireString(serial, 'serial', { maxLength: 200 }),
        )
        // Called only after the write, so a refused serial doesn't count as set up.
        onSetUp()
        return tellStatus()
      },
      async prepareAdb() {
        const key = platformToolsKey(process.platform, process.arch)
        // Refused before anything is downloaded. Unlike a failed look, this and a failed download
        // reject the request.
        if (!key) throw new AndroidDriverError('ANDROID_DRIVER_ERROR', 'There is no adb to download for this computer')
        await preparePlatformTools({ folder: preparedDir, key, fetch })
        onSetUp()
        return tellStatus()
      },
    },
  })

  return {
    isThere: adb.isThere,
    status: tellStatus,
    async readState(args, caller) {
      // Found out once and used for both the look and the memory, so the size is stored for the
      // device that was really read.
      const serial = await targetOf(args)
      const state = await screen.readState(serial)
      seen.set(keyOf(caller, serial), state.screen)
      return state
    },
    async swipe({ start, end, duration_ms = SWIPE_MS, ...args }, caller) {
      const serial = await targetOf(args)
      await assertPoints(caller, serial, [start, end])
      // Whole numbers for the command: 3.4 becomes 3. The answer below repeats the points as they
      // were given.
      const numbers = [start.x, start.y, end.x, end.y, duration_ms].map((number) => String(Math.round(number)))
      await act(caller, serial, ['input', 'swipe', ...numbers])
      return { device_serial: serial, start, end, duration_ms }
    },
    async inputText({ text = '', ...args }, caller) {
      // Checked before the device is looked up, so refused text costs no call to adb. A missing
      // text counts as empty and is refused as well.
      const escaped = escapeAdbText(text)
      const serial = await targetOf(args)
      await act(caller, serial, ['input', 'text', escaped])
      // The text as given, not the escaped one with "%s" for its spaces.
      return { device_serial: serial, text }
    },
    async pressKey({ key, ...args }, caller) {
      const code = keyCodeOf(key)
      const serial = await targetOf(args)
      await act(caller, serial, ['input', 'keyevent', String(code)])
      return { device_serial: serial, key, key_code: code }
    },
    async launchApp({ package: name, activity, ...args }, caller) {
      assertPackageName(name)
      // An empty activity is refused here and not treated as missing, so further down a falsy
      // activity can only be an undefined one.
      if (activity !== undefined) assertActivityName(activity)
      const serial = await targetOf(args)
      // Without an activity, a single monkey event limited to the launcher category opens the app,
      // so its main activity needn't be known.
      const launch = ['monkey', '-p', name, '-c', 'android.intent.category.LAUNCHER', '1']
      const output = await act(caller, serial, activity ? ['am', 'start', '-n', `${name}/${activity}`] : launch)
      return { device_serial: serial, package: name, activity, output }
    },
    async dispose() {
      // The handlers go first, so that no new request comes in while adb is being shut down.
      stop()
      await adb.disposeAndroidAdb()
    },
  }
}

/** A failed look as a status, so that the settings can say what to do. */
function failedAndroidStatus(failure: {
  readonly errorCode: AndroidErrorCode
  readonly message: string
  readonly data?: unknown
}): AndroidStatus {
  // The data comes in as unknown, so each field is read with a check, and one that is missing or
  // of another type becomes null or is left out.
  const { adb_preparation: prepared, ...data } = recordOf(failure.data)
  return {
    ...{ adb_available: false, adb_path: null, version: null, default_device_serial: null, devices: [] },
    adb_path_source: textOf(data.adb_path_source) ?? null,
    configured_default_device_serial: textOf(data.configured_default_device_serial) ?? null,
    ...{ issue: failure.errorCode, error: failure.message },
    ...(typeof prepared === 'object' &&
      prepared !== null && { adb_preparation: prepared as NonNullable<AndroidStatus['adb_preparation']> }),
  }
}

/** A device can leave at any time. */
function explain(said: string): AndroidDriverError {
  // Limits the message that callers get, and also how much text the patterns below search.
  const message = said.slice(0, 2000)
  if (/device unauthorized/i.test(message)) return new AndroidDriverError('DEVICE_UNAUTHORIZED', message)
  if (/device offline/i.test(message)) return new AndroidDriverError('DEVICE_OFFLINE', message)
  // Short text: only so much of the answer is kept.
  if (/device '[^'\n]*' not found|no devices\/emulators found/i.test(message))
    return new AndroidDriverError('NO_DEVICE', message)
  // Whatever names no known state of a device gets the general code, with adb's own words kept.
  return new AndroidDriverError('ANDROID_DRIVER_ERROR', message)
}
