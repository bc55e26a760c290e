/** What a plug-in needs of the user before it can work: keys, logins, settings. Its values never leave the host. */

export const GHOST_SECRET_MAX_LENGTH = 16_384

export type GhostSetupState = 'satisfied' | 'missing' | 'expired'

export interface GhostSetupField {
  /** "value" is what the plug-in's maker has named; all else is known to the app. */
  readonly id: 'value' | 'clientId' | 'clientSecret' | 'host' | 'name'
  readonly isSecret: boolean
  readonly isRequired: boolean
  readonly maxLength: number
}

export type GhostSetupAction =
  | {
      readonly id: string
      readonly kind: 'inline_form' | 'manage_connection'
      readonly fields: readonly GhostSetupField[]
    }
  | { readonly id: string; readonly kind: 'oauth_connect' | 'open_client_settings' | 'open_plugin_settings' }

/** A key, a login or a connection that the user has given already. */
export interface KeptGhostLogin {
  /** Of a login or connection; a typed key has none. */
  readonly id?: string
  /** Whose it is, where it leads, or the last characters of a key. */
  readonly name: string | null
  readonly avatarDataUrl?: string
  /** Used unless the plug-in asks for another one. */
  readonly isUsual: boolean
  readonly isExpired: boolean
}

export interface GhostSetupItem {
  /** Such as "secret:token". */
  readonly ref: string
  readonly kind: 'secret' | 'oauth' | 'connection' | 'plugin_config' | 'client_config'
  readonly label: string
  readonly description?: string
  /** Where the user finds what he is asked for. */
  readonly link?: string
  readonly state: GhostSetupState
  readonly actions: readonly GhostSetupAction[]
  readonly kept?: readonly KeptGhostLogin[]
}

/** Any one of its items will do. */
export interface GhostSetupGroup {
  readonly id: string
  readonly mode: 'any_of'
  readonly items: readonly GhostSetupItem[]
}

export interface GhostReauthSuggestion {
  readonly ghostKey: string
  readonly secretKey: string
  readonly missingScopes: readonly string[]
  readonly item: GhostSetupItem
}

export interface GhostSetupAssessment {
  readonly state: 'ready' | 'required'
  /** Another one after each change: what answers an earlier one is refused. */
  readonly revision: number
  readonly groups: readonly GhostSetupGroup[]
  /** It works, but misses rights that it has asked for. */
  readonly reauthSuggest?: GhostReauthSuggestion
}

export interface GhostSetupNeed {
  readonly ref: string
  readonly label: string
  readonly kind: 'oauth' | 'connection' | 'kv' | 'key'
}

/** What is missing, in short. */
export interface GhostSetupStatus {
  readonly ready: boolean
  readonly missingGroups: readonly (readonly GhostSetupNeed[])[]
  readonly reauth: readonly GhostSetupNeed[]
}

/** The group that the user is asked for next. */
export const nextSetupGroup = ({ groups }: GhostSetupAssessment): GhostSetupGroup | undefined =>
  groups.find(({ items }) => !items.some(({ state }) => state === 'satisfied'))
