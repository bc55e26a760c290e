import type { ComputerPermissionGrantRequest, DriverStatus } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'

export type GuidedPermission = 'accessibility' | 'screenRecording'

const PANE = 'x-apple.systempreferences:com.apple.preference.security?Privacy_'

/** Where the user allows it in the system's settings. */
export const PANES: Readonly<Record<GuidedPermission, string>> = {
  accessibility: `${PANE}Accessibility`,
  screenRecording: `${PANE}ScreenCapture`,
}

/** What a page asks for; null when it makes no sense. */
export function parseComputerPermissionGrantRequest(value: unknown): ComputerPermissionGrantRequest | null {
  if (value === undefined || value === null) return { showGuide: false }
  if (!isRecord(value)) return null
  const { showGuide, openedPaneUrl, ...others } = value
  if (Object.keys(others).length || (showGuide !== undefined && typeof showGuide !== 'boolean')) return null
  const pane = Object.values(PANES).find((one) => one === openedPaneUrl)
  if (openedPaneUrl !== undefined && !pane) return null
  return { showGuide: showGuide === true, ...(pane && { openedPaneUrl: pane }) }
}

export const canRecord = ({ permissionState }: DriverStatus): boolean =>
  permissionState?.screenRecording === 'granted' && permissionState.screenRecordingCapturable !== 'missing'

/** What the user has to allow next. */
export function missingPermissionOf(status: DriverStatus): GuidedPermission | undefined {
  if (status.permissionState?.accessibility !== 'granted') return 'accessibility'
  return canRecord(status) ? undefined : 'screenRecording'
}
