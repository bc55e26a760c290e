/*
 * Puts the window closing settings of Windows and Linux behind one interface, so that callers need
 * no platform check of their own. The platform is looked at once per call, and the control then
 * passes everything to the matching functions of the host bridge.
 */
import type { LinuxCloseBehavior, WindowsCloseBehavior } from '@marnu/maker-shared/channels'
import { hostBridge } from '../host'

export type CloseBehavior = LinuxCloseBehavior | WindowsCloseBehavior

export interface CloseBehaviorControl {
  /** What the platform can do in place of quitting. */
  readonly stay: CloseBehavior
  /** Null stands for asking each time. */
  readonly get: () => Promise<CloseBehavior | null>
  readonly set: (behavior: CloseBehavior | null) => Promise<CloseBehavior | null>
  readonly onRequested: (listener: () => void) => () => void
  readonly reportShown: () => void
}

/** Undefined on macOS, where closing a window always keeps the app running. */
export function closeBehaviorControl(): CloseBehaviorControl | undefined {
  const { windowBehavior, platform } = hostBridge
  if (platform === 'win32') {
    // The bridge functions are handed over without their object, so they must not depend on
    // `this`.
    return {
      stay: 'tray',
      get: windowBehavior.getWindowsCloseBehavior,
      // The cast checks nothing: callers have to pass null or a behavior of this platform, such as
      // `stay`.
      set: (behavior) => windowBehavior.setWindowsCloseBehavior(behavior as WindowsCloseBehavior | null),
      onRequested: windowBehavior.onWindowsCloseBehaviorRequested,
      reportShown: windowBehavior.windowsCloseBehaviorShown,
    }
  }
  if (platform === 'linux') {
    return {
      stay: 'minimize',
      get: windowBehavior.getLinuxCloseBehavior,
      set: (behavior) => windowBehavior.setLinuxCloseBehavior(behavior as LinuxCloseBehavior | null),
      onRequested: windowBehavior.onLinuxCloseBehaviorRequested,
      reportShown: windowBehavior.linuxCloseBehaviorShown,
    }
  }
  return undefined
}
