import { push, request, sync } from './define'

/** "superseding": a version that is ready makes way for a newer one that is on its way. */
export const UPDATE_PHASES = ['idle', 'downloading', 'ready', 'superseding', 'error'] as const
export type UpdatePhase = (typeof UPDATE_PHASES)[number]

export interface UpdateStatus {
  readonly status: UpdatePhase
  readonly version?: string
  readonly errorCode?: string
  /** From 0 to 100, while it is downloaded. */
  readonly progress?: number
}

/** What a look for a newer version has found. "manual_download": this installation can't change itself. */
export const UPDATE_CHECK_RESULTS = [
  'idle',
  'downloading',
  'ready',
  'manifest_failed',
  'download_failed',
  'manual_download',
] as const
export type UpdateCheckResult = (typeof UPDATE_CHECK_RESULTS)[number]

export interface UpdateChannelSettings {
  readonly enableBeta: boolean
  /** The user has chosen, and nobody else chooses any more. */
  readonly isCustomized: boolean
}

export interface AutoUpdateSettings {
  /** A version that is ready is installed once nobody works with the app. */
  readonly autoRelaunchOnIdle: boolean
  /** False where an administrator has to agree each time. */
  readonly isPossible: boolean
}

/** What the app says after it was asked to restart: nothing where it does. */
export interface UpdateFailure {
  readonly errorCode: string
  readonly reason: string
}

export interface ReleaseTopic {
  readonly emoji?: string
  readonly title: string
  readonly contributors: readonly string[]
  readonly text: string
}

export interface ReleaseSection {
  readonly title: string
  readonly items: readonly { readonly text: string; readonly author: string }[]
}

export interface ReleaseNotes {
  readonly version: string
  /** ISO text; empty where nobody has told it. */
  readonly date: string
  readonly intro?: string
  readonly topics: readonly ReleaseTopic[]
  readonly sections: readonly ReleaseSection[]
  readonly contributors: readonly string[]
}

/** What windows know as they start. */
export const updateOfferChannels = {
  /** False for an app that knows no address of releases. It serves nothing of the rest then. */
  offersUpdates: sync<() => boolean>('update-offered', readBoolean, false),
  supportsBetaUpdateChannel: sync<() => boolean>('update-supports-beta-channel', readBoolean, false),
}

export const updateChannels = {
  getUpdateStatus: request<() => UpdateStatus>('update-status-get'),
  onUpdateStatus: push<UpdateStatus>('update-status-changed'),
  checkForUpdate: request<() => { readonly result: UpdateCheckResult }>('update-check'),
  /** Whether a restart would cut off work. A silent question leaves no trace in the log. */
  isRelaunchBlocked: request<(probe?: { readonly silent: true }) => boolean>('update-relaunch-blocking-activity'),
  /** Installs what is ready, and starts the app again. */
  relaunchForUpdate: request<() => UpdateFailure | null>('update-relaunch'),
  getAutoUpdateSettings: request<() => AutoUpdateSettings>('update-auto-settings-get'),
  setAutoUpdateSettings:
    request<(change: { readonly autoRelaunchOnIdle: boolean }) => AutoUpdateSettings>('update-auto-settings-set'),
  resetAutoUpdateSettings: request<() => AutoUpdateSettings>('update-auto-settings-reset'),
  getUpdateChannelSettings: request<() => UpdateChannelSettings>('update-channel-settings-get'),
  onUpdateChannelSettings: push<UpdateChannelSettings>('update-channel-settings-changed'),
  setUpdateChannelSettings:
    request<(change: { readonly enableBeta: boolean }) => UpdateChannelSettings>('update-channel-settings-set'),
  resetUpdateChannelSettings: request<() => UpdateChannelSettings>('update-channel-settings-reset'),
  /** Null where there are none, or none could be read. */
  getReleaseNotes: request<(version: string) => ReleaseNotes | null>('update-release-notes-get'),
  /** The versions that have some. */
  listReleaseNotes: request<() => readonly string[] | null>('update-release-notes-list'),
}

function readBoolean(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined
}
