/** Whether an agent can do something, and why not. */
export type CapabilityStatus =
  | { readonly supported: true }
  | {
      readonly supported: false
      readonly reason: 'not-implemented' | 'sdk-missing' | 'platform-limited'
      readonly message?: string
    }

interface PermissionModeOption {
  readonly id: string
  readonly label?: string
}

/** What an agent, or one session of it, can do. A missing status counts as not implemented. */
export interface AgentCapabilities {
  readonly permissionModes: readonly PermissionModeOption[]
  readonly availableModels: readonly { readonly id: string; readonly name?: string; readonly contextWindow?: number }[]
  readonly setPermissionModeMidSession?: CapabilityStatus
  readonly planMode?: CapabilityStatus
  readonly rewind?: CapabilityStatus
  readonly manualCompact?: CapabilityStatus
  readonly sessionHtmlExport?: CapabilityStatus
  readonly writableDirs?: CapabilityStatus
  readonly sameTurnSteer?: CapabilityStatus
}
