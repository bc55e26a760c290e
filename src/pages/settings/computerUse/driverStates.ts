/*
 * Reduces a driver status to a flat summary for comparing and to the text key of the first missing
 * permission.
 */
import type { DriverStatus } from '@marnu/maker-shared/channels'
import type { TextKey } from '@marnu/maker-shared/texts'

/** By which two states of the driver are compared. */
export function summarizeComputerUseStatus({ installed, daemonRunning, permissionState }: DriverStatus) {
  // Without a permissionState these six fields are undefined, and the comparison still works.
  const { status, accessibility, screenRecording, screenRecordingCapturable, source, reason } = permissionState ?? {}
  return {
    installed,
    daemonRunning,
    permissionStatus: status,
    accessibility,
    screenRecording,
    screenRecordingCapturable,
    source,
    reason,
  }
}

const isGranted = (state: string | undefined) => state === 'granted'

/** What is missing before agents reach windows, the first thing first. */
export function missingKeyOf(
  { permissionState }: DriverStatus,
  platform: 'darwin' | 'win32' | 'linux',
): TextKey | undefined {
  // Any other status, or none, means that there is nothing to ask for.
  if (permissionState?.status !== 'missing') return undefined
  const { accessibility, screenRecording } = permissionState
  const isMac = platform === 'darwin'
  if (!isGranted(accessibility)) {
    return isMac ? 'settings.computerUse.desktop.noAccessibility' : 'settings.computerUse.desktop.noTree'
  }
  // Accessibility is granted at this point. If screen recording is too and the status is still
  // 'missing', capturing is what remains, whatever the platform.
  if (isGranted(screenRecording)) return 'settings.computerUse.desktop.noCapture'
  return isMac ? 'settings.computerUse.desktop.noRecording' : 'settings.computerUse.desktop.noDisplay'
}
