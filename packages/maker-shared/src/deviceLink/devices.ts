import type { SessionMessage, SessionRow } from '../sessionRecords'

/** A device on which the same account is signed in. */
export interface DeviceEntry {
  readonly deviceId: string
  /** What the user calls it, or else what it calls itself. */
  readonly name: string
  readonly platform: string
  readonly appVersion: string | null
  readonly online: boolean
  readonly lastSeenAt: number | null
  /** It lets the account's other devices work on it. */
  readonly remoteControlEnabled: boolean
  readonly isSelf: boolean
  /** This computer may work on it; the user can switch that off for each. */
  readonly controlEnabled: boolean
}

export type DeviceLinkStatus = 'stopped' | 'connecting' | 'online'

export interface DeviceLinkState {
  /** Whoever works without an account has no other devices. */
  readonly hasAccount: boolean
  readonly linkStatus: DeviceLinkStatus
  /** Why the line doesn't stand, where that is known. */
  readonly issue: 'unstable' | 'auth-failed' | 'elsewhere' | null
  readonly selfDeviceId: string | null
  readonly remoteControlEnabled: boolean
  readonly keepAwake: boolean
  /** Devices on which this computer is not to work. */
  readonly disabledControlDeviceIds: readonly string[]
  /** Devices that may not work on this computer any more. */
  readonly revokedControllers: readonly string[]
}

/** What a device tells the windows of another one. */
export interface RemotePush {
  readonly deviceId: string
  readonly channel: string
  readonly payload: unknown
}

/** What was last seen of another computer, for when it is off: the newest of its active sessions. */
export interface SeenComputer {
  readonly deviceId: string
  readonly name: string
  readonly sessions: readonly SessionRow[]
}

/** The end of a conversation there that was opened here. */
export interface SeenConversation {
  readonly session: SessionRow
  /** Oldest first. */
  readonly messages: readonly SessionMessage[]
}

const COMPUTERS = ['darwin', 'linux', 'win32']

/** Not a phone. */
export const isComputer = ({ platform }: Pick<DeviceEntry, 'platform'>): boolean => COMPUTERS.includes(platform)
