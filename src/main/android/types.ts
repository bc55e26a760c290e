/*
 * Describes what the Android code takes and returns, and the error with a code that it throws.
 * `AndroidActions` has the calls made on a device on behalf of a caller, and `Android` adds what
 * concerns adb as a whole. Screen, focused component and nodes come together in `DeviceState`.
 * Apart from the error class nothing here exists at run time.
 */
import type { AndroidDevice, AndroidErrorCode, AndroidStatus } from '@marnu/maker-shared/channels'

export type { AndroidDevice, AndroidErrorCode, AndroidStatus }

/**
 * Callers can branch on `code` and leave the message to people; `options` carries the cause on to
 * `Error`.
 */
export class AndroidDriverError extends Error {
  override readonly name = 'AndroidDriverError'
  constructor(
    readonly code: AndroidErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

/** Read anew each time. */
export interface AndroidSettings {
  readonly adbPathOverride: string | null
  readonly defaultDeviceSerial: string | null
}

export interface Point {
  readonly x: number
  readonly y: number
}

/**
 * Within a `DeviceState` the width and height are those of the screenshot, so they swap when the
 * device is turned. `readScreenState` itself gives the physical ones.
 */
export interface Screen {
  readonly width: number
  readonly height: number
  /**
   * Null where the device's answer holds no physical density.
   */
  readonly density: number | null
}

export interface FocusedComponent {
  readonly package: string
  /**
   * Taken over as the device prints it, so it may be short, such as `.Main`.
   */
  readonly activity: string
}

/** A thing on the screen. What is empty or false is left out. */
export interface UiNode {
  readonly text?: string
  readonly content_desc?: string
  readonly resource_id?: string
  readonly class_name?: string
  readonly package?: string
  /** Left, top, right and bottom in pixels. */
  readonly bounds?: readonly number[]
  /**
   * The flags are true or absent and never false, so test whether they are set and don't compare
   * them with false.
   */
  readonly clickable?: true
  readonly scrollable?: true
  readonly checked?: true
  readonly selected?: true
  readonly focused?: true
  /**
   * Turned round from `enabled="false"` in the dump, so that the usual case takes no room.
   */
  readonly disabled?: true
  readonly password?: true
}

export interface DeviceState {
  readonly device_serial: string
  readonly screen: Screen
  readonly current_app: FocusedComponent | null
  readonly screenshot_file_path: string
  readonly screenshot_base64: string
  readonly screenshot_mime_type: string
  readonly nodes: readonly UiNode[]
  readonly nodes_truncated: boolean
  /**
   * `readState` sets exactly one of these two. With an error, the empty `nodes` mean that the tree
   * is unknown, not that the screen is empty.
   */
  readonly raw_ui_dump_file_path?: string
  readonly ui_dump_error?: string
}

/** Whose call it is: what one conversation has seen of a device counts for no other one. */
export interface AndroidCaller {
  readonly sessionId: string
}

/**
 * The serial may be left out of a call, while the results of the actions name their device.
 */
interface OfDevice {
  readonly device_serial?: string | undefined
}

export interface AndroidActions {
  readState(args: OfDevice, caller: AndroidCaller): Promise<DeviceState>
  /**
   * The result has a duration even where the call gave none.
   */
  swipe(
    args: OfDevice & { readonly start: Point; readonly end: Point; readonly duration_ms?: number | undefined },
    caller: AndroidCaller,
  ): Promise<{ device_serial: string; start: Point; end: Point; duration_ms: number }>
  inputText(
    args: OfDevice & { readonly text?: string | undefined },
    caller: AndroidCaller,
  ): Promise<{ device_serial: string; text: string }>
  pressKey(
    args: OfDevice & { readonly key: string },
    caller: AndroidCaller,
  ): Promise<{ device_serial: string; key: string; key_code: number }>
  launchApp(
    args: OfDevice & { readonly package: string; readonly activity?: string | undefined },
    caller: AndroidCaller,
  ): Promise<{ device_serial: string; package: string; activity: string | undefined; output: string | null }>
}

export interface Android extends AndroidActions {
  /** Whether some adb seems to be here. Starts nothing. */
  isThere(): Promise<boolean>
  status(): Promise<AndroidStatus>
  dispose(): Promise<void>
}
