/*
 * Asks adb for its devices, starts its server if the first question times out, and decides which
 * device a call goes to. The parsed list and a wanted serial go into resolveTargetDevice, which
 * returns one device or throws, while classifyConfiguredDeviceIssue words much the same judgement
 * for a status without throwing. The only state is the map of questions still under way, so a list
 * isn't reused once its question has ended.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { errorCode } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import { type AdbProgram, AdbTimeoutError } from './adbProgram'
import { COLD_START_MS, COLD_START_POLL_MS, STATUS_MS } from './limits'
import { type AndroidDevice, AndroidDriverError, type AndroidErrorCode } from './types'

/**
 * Other fields that adb prints behind the state are dropped by parseDevices.
 */
const DETAILS = ['product', 'model', 'device', 'transport_id', 'usb'] as const
/** What adb says while its server isn't ready yet. */
const STARTING = /cannot connect to daemon|daemon (?:not running|started)|connection (?:refused|reset)|protocol fault/i

type Adb = Pick<AdbProgram, 'resolveAdbCommandForSpawn' | 'spawnAdb'>

/** The devices that adb lists. Its server is started where none answers. */
export function createDeviceList(adb: Adb, log: Pick<Logger, 'debug'>) {
  // Questions under way, by the adb that is asked. An entry goes away when its question ends, well
  // or badly, so a failure isn't kept either.
  const asking = new Map<string, Promise<readonly AndroidDevice[]>>()

  async function list(timeoutMs: number): Promise<readonly AndroidDevice[]> {
    const { exitCode, stdout, stderr } = await adb.spawnAdb(['devices', '-l'], timeoutMs)
    if (exitCode !== 0) throw new AndroidDriverError('ANDROID_DRIVER_ERROR', stderr.trim() || 'adb devices failed')
    return parseDevices(stdout)
  }

  /** Again and again, as long as it fails only because the server is starting. */
  async function retry<T>(deadline: number, args: readonly string[], work: (leftMs: number) => Promise<T>): Promise<T> {
    // Thrown as it is only if the deadline has passed before the first try; otherwise the last
    // transient failure takes its place.
    let failure: unknown = new AdbTimeoutError(args, COLD_START_MS)
    for (let left = deadline - Date.now(); left > 0; left = deadline - Date.now()) {
      try {
        // The await is needed: without it a rejection would leave the function past this catch and
        // nothing would be retried.
        return await work(left)
      } catch (error) {
        // Anything but a sign of a starting server ends the loop at once, since waiting wouldn't
        // help.
        if (!isTransient(error)) throw error
        failure = error
      }
      // Never sleeps past the deadline: with 120 ms left it waits 120 instead of 300, and the loop
      // then ends.
      await wait(Math.max(0, Math.min(COLD_START_POLL_MS, deadline - Date.now())))
    }
    throw failure
  }

  // A non-zero exit becomes an error with adb's own words, because retry tells by the message
  // whether the server is still starting.
  const waitForAdbServerStarted = (deadline: number) =>
    retry(deadline, ['start-server'], async (left) => {
      const { exitCode, stderr } = await adb.spawnAdb(['start-server'], left)
      if (exitCode === 0) return
      const message = stderr.trim() || 'adb start-server failed after devices timed out'
      throw new AndroidDriverError('ANDROID_DRIVER_ERROR', message)
    })

  // A single try gets at most 5 seconds, so that one hanging question can't use up all the time
  // that is left.
  const waitForAdbDevicesReady = (deadline: number) =>
    retry(deadline, ['devices', '-l'], (left) => list(Math.min(STATUS_MS, left)))

  async function listOrStart(): Promise<readonly AndroidDevice[]> {
    try {
      return await list(STATUS_MS)
    } catch (error) {
      // Only a timeout leads to a start of the server. An adb that answers with an error is
      // reported right away.
      if (!(error instanceof AdbTimeoutError)) throw error
      // Both steps share this one deadline: if the start takes 15 of the 20 seconds, 5 remain for
      // the list. With the first question's 5 seconds, a caller waits about 25 at most.
      const deadline = Date.now() + COLD_START_MS
      await waitForAdbServerStarted(deadline)
      return waitForAdbDevicesReady(deadline)
    }
  }

  return async function listDevicesRaw(): Promise<readonly AndroidDevice[]> {
    const { source, command } = await adb.resolveAdbCommandForSpawn()
    // The adb in use can change between calls, and a question to another program must not be
    // joined.
    const key = `${source} ${command}`
    const running = asking.get(key)
    if (running) {
      log.debug('joining in-flight adb device query')
      return running
    }
    // Nothing is awaited between the lookup above and the set below, so two callers can't both
    // start a question. The removal runs later than the set, even if the question fails
    // immediately.
    const asked = listOrStart().finally(() => asking.delete(key))
    asking.set(key, asked)
    return asked
  }
}

/**
 * Covers a timeout, a refused connection by its code, and errors whose text matches what adb says
 * while starting.
 */
const isTransient = (error: unknown) =>
  error instanceof AdbTimeoutError ||
  errorCode(error) === 'ECONNREFUSED' ||
  (error instanceof Error && STARTING.test(error.message))

export function parseDevices(text: string): readonly AndroidDevice[] {
  // Before the list adb may tell that it starts its server.
  const lines = text.split('\n')
  // Without a header this is -1, and the slice below then starts at 1, so the first line is
  // skipped in that case too.
  const header = lines.findIndex((line) => line.startsWith('List of devices'))
  return lines.slice(Math.max(0, header) + 1).flatMap((line) => {
    // "abc device usb:1-2 model:Test" gives the serial "abc", the state "device" and two fields. A
    // blank line gives an empty serial and is dropped; a serial alone gets the state "unknown".
    const [serial, state = 'unknown', ...fields] = line.trim().split(/\s+/)
    if (!serial) return []
    const details = fields.flatMap((field) => {
      // Split at the first colon only, so a value may contain more of them.
      const at = field.indexOf(':')
      const name = DETAILS.find((known) => known === field.slice(0, at))
      return name ? [[name, field.slice(at + 1)]] : []
    })
    return [{ device_serial: serial, state, ...Object.fromEntries(details) }]
  })
}

/**
 * A given serial has to be listed and ready, whatever else is connected. Without one, null or
 * empty, exactly one device must be ready.
 */
export function resolveTargetDevice(devices: readonly AndroidDevice[], serial: string | null): AndroidDevice {
  const refuse = (code: AndroidErrorCode, message: string) => new AndroidDriverError(code, message)
  if (serial) {
    const device = devices.find((one) => one.device_serial === serial)
    if (!device) throw refuse('NO_DEVICE', `Device not found: ${serial}`)
    if (device.state === 'unauthorized') throw refuse('DEVICE_UNAUTHORIZED', `Device unauthorized: ${serial}`)
    if (device.state === 'offline') throw refuse('DEVICE_OFFLINE', `Device offline: ${serial}`)
    if (device.state !== 'device') throw refuse('NO_DEVICE', `Device is not ready: ${serial}`)
    return device
  }
  // Devices that are unauthorized or offline don't count here, so one ready phone is found even
  // beside them.
  const [first, second] = devices.filter(({ state }) => state === 'device')
  if (first && !second) return first
  // issueOf finds nothing only when exactly one device is ready, which has returned above; the
  // fallback is there for the types.
  const { code, message } = issueOf(devices) ?? { code: 'NO_DEVICE', message: 'No adb device connected' }
  throw refuse(code, message)
}

/**
 * The order decides what is told: several ready devices come first, then a single ready one as no
 * issue, then unauthorized before offline. One unauthorized and one offline device give
 * DEVICE_UNAUTHORIZED.
 */
function issueOf(devices: readonly AndroidDevice[]) {
  const has = (state: string) => devices.some((one) => one.state === state)
  const ready = devices.filter(({ state }) => state === 'device').length
  if (ready > 1) return { code: 'MULTIPLE_DEVICES', message: 'Multiple adb devices are connected' } as const
  if (ready) return undefined
  if (has('unauthorized')) {
    return { code: 'DEVICE_UNAUTHORIZED', message: 'An adb device is connected but unauthorized' } as const
  }
  if (has('offline')) return { code: 'DEVICE_OFFLINE', message: 'An adb device is connected but offline' } as const
  return { code: 'NO_DEVICE', message: 'No adb device connected' } as const
}

/** What keeps agents from the device that the user has chosen, or from any. */
export function classifyConfiguredDeviceIssue(
  devices: readonly AndroidDevice[],
  serial: string | null,
): { readonly issue: AndroidErrorCode | null; readonly error?: string } {
  if (!serial) {
    const found = issueOf(devices)
    return found ? { issue: found.code, error: found.message } : { issue: null }
  }
  // Undefined if the chosen device isn't listed at all. The last lines use that to tell "not
  // connected" from "not ready", both under NO_DEVICE.
  const state = devices.find((one) => one.device_serial === serial)?.state
  if (state === 'device') return { issue: null }
  if (state === 'unauthorized') {
    return { issue: 'DEVICE_UNAUTHORIZED', error: `Default Android device is unauthorized: ${serial}` }
  }
  if (state === 'offline') return { issue: 'DEVICE_OFFLINE', error: `Default Android device is offline: ${serial}` }
  const why = state === undefined ? 'connected' : 'ready'
  return { issue: 'NO_DEVICE', error: `Default Android device is not ${why}: ${serial}` }
}
