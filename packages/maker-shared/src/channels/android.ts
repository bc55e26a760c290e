import { request } from './define'

export type AndroidErrorCode =
  | 'NO_DEVICE'
  | 'DEVICE_UNAUTHORIZED'
  | 'DEVICE_OFFLINE'
  | 'MULTIPLE_DEVICES'
  | 'SCREENSHOT_FAILED'
  | 'UI_DUMP_FAILED'
  | 'ANDROID_DRIVER_ERROR'

export interface AndroidDevice {
  readonly device_serial: string
  /** "device" means ready; "unauthorized", "offline", or whatever adb says. */
  readonly state: string
  readonly product?: string
  readonly model?: string
  readonly device?: string
  readonly transport_id?: string
  readonly usb?: string
}

export interface AdbPreparation {
  /** Whether there is a download for this computer. */
  readonly supported: boolean
  readonly ready: boolean
  readonly platform: string
  readonly path?: string
  readonly source?: string
}

export interface AndroidStatus {
  readonly adb_available: boolean
  readonly adb_path: string | null
  readonly adb_path_source: string | null
  readonly adb_preparation?: AdbPreparation
  readonly version: string | null
  readonly devices: readonly AndroidDevice[]
  readonly default_device_serial: string | null
  readonly configured_default_device_serial: string | null
  readonly issue: AndroidErrorCode | null
  readonly error?: string
}

/** Android devices that agents see and use by way of adb. */
export const androidChannels = {
  android: {
    status: request<() => AndroidStatus>('android:status'),
    /** Null: the one that is connected. */
    setDefaultDevice: request<(serial: string | null) => AndroidStatus>('android:set-default-device'),
    /** Downloads adb from Google, where there is none. */
    prepareAdb: request<() => AndroidStatus>('android:prepare-adb'),
  },
}
