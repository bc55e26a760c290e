/*
 * Asks an account service for the user's devices, and gives one of them another name. The answer
 * is taken as unknown data: each record passes through one reader, which fills gaps with plain
 * defaults or drops the record. Failures of both requests go through the same translator, so
 * callers see IPC codes instead of HTTP statuses.
 */
import type { DeviceEntry } from '@marnu/maker-shared/deviceLink/devices'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { type JsonRecord, recordOf, recordsIn, textOf } from '@marnu/maker-shared/records'
import type { ServerApiOptions } from '../../cloud'
import { errorText } from '../../foundation/errorCode'

/** Asks the service that knows the account's devices. */
export type AskDirectory = (path: string, options?: Pick<ServerApiOptions, 'method' | 'body'>) => Promise<unknown>

const DEVICES = '/api/device-link/devices'
const MAX_DEVICES = 200

export async function listDevices(ask: AskDirectory, disabled: readonly string[]): Promise<readonly DeviceEntry[]> {
  const { devices } = recordOf(await ask(DEVICES).catch(throwDirectoryError))
  // The cut comes before the reading, so records without an id count towards the 200 too. For
  // those readDevice gives undefined, which becomes an empty list and vanishes in flatMap.
  return recordsIn(devices)
    .slice(0, MAX_DEVICES)
    .flatMap((device) => readDevice(device, disabled) ?? [])
}

/** Null gives the device its own name back. */
export async function renameDevice(ask: AskDirectory, deviceId: string, name: string | null): Promise<void> {
  const path = `${DEVICES}/${encodeURIComponent(deviceId)}`
  await ask(path, { method: 'PATCH', body: { name } }).catch(throwDirectoryError)
}

function readDevice(device: JsonRecord, disabled: readonly string[]): DeviceEntry | undefined {
  const deviceId = textOf(device.deviceId)
  if (!deviceId) return undefined
  return {
    deviceId,
    name: (textOf(device.name) ?? textOf(device.selfName) ?? deviceId.slice(0, 8)).trim(),
    platform: textOf(device.platform) ?? '',
    appVersion: textOf(device.appVersion) ?? null,
    online: device.online === true,
    lastSeenAt: typeof device.lastSeenAt === 'number' ? device.lastSeenAt : null,
    remoteControlEnabled: device.remoteControlEnabled === true,
    isSelf: device.isSelf === true,
    controlEnabled: !disabled.includes(deviceId),
  }
}

const CODES = { 400: 'INVALID_PARAMS', 404: 'NOT_FOUND', 409: 'ALREADY_EXISTS' } as const

/**
 * As it never returns, catch keeps the type of the good answer. 503 becomes
 * DEVICE_LINK_UNAVAILABLE, 404 NOT_FOUND, and 500 or no status at all INTERNAL.
 */
export function throwDirectoryError(error: unknown): never {
  const { statusCode } = recordOf(error)
  if (statusCode === 0 || statusCode === 503) throwIpcError('DEVICE_LINK_UNAVAILABLE', errorText(error))
  throwIpcError(CODES[statusCode as keyof typeof CODES] ?? 'INTERNAL', errorText(error))
}
