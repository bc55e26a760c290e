import type { GhostManifest } from './manifest'

/** One thing that a plug-in may do, as the user reads it. The texts stand below "settings.ghosts.perm.". */
export interface GhostPermissionItem {
  /** Unique within a manifest, such as "agent:tasks" or "network:secret:token". */
  readonly key: string
  /** "tool" for what agents may call. */
  readonly kind: string
  readonly labelKey: string
  readonly labelArgs?: Readonly<Record<string, string | number>>
  readonly detailKey?: string
  readonly detailArgs?: Readonly<Record<string, string | number>>
  /** Words of the plug-in's maker. */
  readonly detail?: string
}

/** What the user is asked before a plug-in is installed or gets more rights. */
export type GhostConsentFacts =
  | {
      readonly kind: 'install'
      readonly ghostId: string
      readonly name: string
      readonly version: string
      readonly permissions: readonly GhostPermissionItem[]
    }
  | {
      readonly kind: 'update'
      readonly ghostId: string
      readonly name: string
      readonly version: string
      readonly previousVersion: string
      readonly added: readonly GhostPermissionItem[]
      readonly removed: readonly GhostPermissionItem[]
      readonly unchangedCount: number
      readonly builtinOauthClientChanged: boolean
    }

export type GhostInstallOrigin = 'market' | 'custom-market' | 'local-file' | 'agent-forge' | 'builtin'

export interface GhostConsentRequest {
  readonly requestId: string
  readonly initiator: 'user' | 'agent'
  readonly origin: GhostInstallOrigin
  readonly originLabel?: string
  readonly facts: GhostConsentFacts
}

/** The manifest of a package that nobody has agreed to yet. */
export interface InspectedGhost {
  readonly manifest: GhostManifest
  readonly packageSha256: string
}
