import { push, request } from './define'

/** What the driver may do, as the system tells it. */
export interface DriverPermissionState {
  readonly status: 'granted' | 'missing' | 'unknown'
  readonly accessibility?: string
  readonly screenRecording?: string
  /** "missing": it is allowed, and pictures can't be taken all the same. */
  readonly screenRecordingCapturable?: string
  readonly source?: string
  readonly reason?: string
}

/** The program by which agents reach other programs' windows. */
export interface DriverStatus {
  readonly installed: boolean
  readonly version?: string
  readonly error?: string
  readonly daemonRunning?: boolean
  readonly permissionState?: DriverPermissionState
}

export interface DriverUpdate {
  readonly currentVersion: string | null
  readonly latestVersion: string | null
  readonly updateAvailable: boolean
  readonly checkStatus: 'ok' | 'failed' | 'unsupported'
  readonly checkedAt: number
  /** A newer one is being installed. */
  readonly updating: boolean
}

export type DriverInstallation =
  | { readonly ok: true; readonly status: DriverStatus }
  | {
      readonly ok: false
      /** "not-listed": nobody could be asked for the versions. */
      readonly reason: 'unsupported' | 'not-listed' | 'release-unavailable' | 'install-failed'
      /** In the installer's own words. */
      readonly detail?: string
    }

export interface DriverGrant {
  readonly ok: boolean
  readonly stdout: string
  readonly stderr: string
  readonly status: DriverStatus
}

export interface ComputerPermissionGrantRequest {
  readonly showGuide?: boolean
  /** The page of the system's settings that is open already. */
  readonly openedPaneUrl?: string
}

/** Other programs' windows, as far as agents reach them. */
export const computerChannels = {
  maker: {
    computer: {
      driverStatus: request<() => DriverStatus>('maker:computer:driver-status'),
      driverUpdate: request<(force?: boolean) => DriverUpdate>('maker:computer:driver-update'),
      /** Installs the driver, or the newest one in place of an older. */
      installDriver: request<() => DriverInstallation>('maker:computer:install-driver'),
      /** What only the user can allow, in the system's own settings. */
      grantPermissions: request<(asked?: ComputerPermissionGrantRequest) => DriverGrant>(
        'maker:computer:grant-permissions',
      ),
      /** The user drags it from there into the system's list. */
      showDriverApp: request<() => void>('maker:computer:show-driver-app'),
      onPermissionGuideStatus: push<DriverStatus>('maker:computer:permission-guide-status'),
      onPermissionGuideCancelled: push('maker:computer:permission-guide-cancelled'),
    },
  },
}
