/** Where a plug-in may rule on a message before it goes on, and what it may watch. */
export const GHOST_HOOKS = ['will-user-message', 'did-assistant-reply'] as const
export const GHOST_TOPICS = ['session'] as const
/** What the host does for a plug-in, by group. */
export const GHOST_JOBS = {
  ...{ media: ['deposit'], image: ['generate', 'edit'], video: ['generate'], text: ['oneshot'] },
} as const

/** What a plug-in says of itself in its `ghost.json`, as it is once it was validated. */
export interface GhostManifest {
  /** An ability is declared by its key. */
  readonly schemaVersion: 3
  readonly id: string
  readonly name: string
  readonly version: string
  readonly description?: string
  readonly author?: string
  readonly namespace?: string
  /** A slash command that calls it. */
  readonly command?: string
  readonly icon?: string
  readonly mainView?: { readonly html: string; readonly title?: string; readonly icon?: string }
  readonly panel?: GhostPanelDeclaration
  readonly settingsHtml?: string
  /** The locale's tag and the file with its texts. */
  readonly locales?: Readonly<Record<string, string>>
  readonly manual?: { readonly items: readonly GhostManualItem[] }
  readonly recommendations?: readonly GhostRecommendation[]
  readonly setup?: { readonly requires: readonly { readonly anyOf: readonly GhostRequirement[] }[] }

  readonly marnu?: { readonly [Group in keyof typeof GHOST_JOBS]?: readonly (typeof GHOST_JOBS)[Group][number][] }
  readonly agent?: Readonly<Partial<Record<'background' | 'errand' | 'schedule' | 'tasks', boolean>>>
  readonly node?: GhostNodeDeclaration
  readonly tools?: readonly GhostTool[]
  readonly subscribe?: {
    readonly hooks?: readonly (typeof GHOST_HOOKS)[number][]
    readonly topics?: readonly (typeof GHOST_TOPICS)[number][]
  }
  readonly card?: { readonly externalLinks?: boolean }
  readonly network?: GhostNetworkDeclaration
  readonly preview?: { readonly hosts: readonly string[] }
  readonly skill?: { readonly items: readonly GhostSkill[] }
  readonly notify?: boolean
  readonly badge?: boolean
  readonly confirm?: boolean
  readonly fs?: boolean
  readonly library?: boolean
  readonly workspace?: boolean
}

export interface GhostPanelDeclaration {
  readonly html: string
  /** "tab": beside the conversation, among the tabs of the right sidebar. */
  readonly position?: string
  readonly minWidth?: number
  readonly defaultFraction?: number
  readonly systemButtons?: { readonly minimize?: boolean }
}

/** The first page of each part of a manual, in its folder. */
export const MANUAL_ENTRY_FILE = 'MANUAL.md'

export interface GhostManualItem {
  readonly name: string
  readonly description: string
  /** Its folder in the package. */
  readonly dir?: string
}

export interface GhostRecommendation {
  readonly title: string
  readonly prompt: string
}

export interface GhostRequirement {
  readonly kind: 'secret' | 'connection' | 'kv'
  readonly key: string
  readonly label: string
}

export interface GhostTool {
  readonly name: string
  readonly description: string
  /** A JSON Schema of its arguments. */
  readonly parameters?: Readonly<Record<string, unknown>>
}

export interface GhostSkill {
  readonly dir: string
  readonly name: string
  readonly description: string
}

export interface GhostNodeDeclaration {
  readonly entry: string
  /** "resident" programs start with the app and never rest. */
  readonly lifecycle?: 'resident' | 'on-demand'
  readonly protocol?: 'mcp-stdio' | 'json-rpc'
  readonly idleTimeoutSeconds?: number
  readonly secretBindings?: readonly GhostSecretBinding[]
}

export interface GhostSecretBinding {
  readonly key: string
  /** The program that gets it; else the first one. */
  readonly entry?: string
  readonly oauthSecret?: boolean
  readonly label: string
  readonly methods?: readonly string[]
  readonly url?: string
  readonly hint?: string
}

export interface GhostNetworkDeclaration {
  readonly hosts: readonly string[]
  readonly secrets?: readonly GhostSecretDeclaration[]
  readonly connections?: readonly { readonly key: string; readonly label: string; readonly maxConnections?: number }[]
}

export interface GhostSecretDeclaration {
  readonly key: string
  readonly label: string
  /** "oauth", "login-email", "gh-cli", "oidc-token"; else the user types it. */
  readonly source?: string
  readonly oauth?: GhostOauthDeclaration
  readonly hint?: string
  readonly url?: string
}

export interface GhostOauthDeclaration {
  readonly authorizeUrl: string
  readonly tokenUrl: string
  readonly scopes?: readonly string[]
  readonly scopeDelimiter?: string
  readonly pkce?: boolean
  readonly extraAuthorizeParams?: Readonly<Record<string, string>>
  readonly clientId?: string
  readonly clientSecret?: string
  readonly redirectPort?: number
  readonly tokenBroker?: string
  readonly brokerBounce?: { readonly path: string; readonly callbackPath: string }
  /** Tells whose account it is, asked with its token. */
  readonly identity?: GhostIdentityDeclaration
}

/** A path names a value in the JSON of the answer: "user.emails.0". */
export interface GhostIdentityDeclaration {
  readonly url: string
  readonly labelPath: string
  /** With paths in braces: "{user.name} ({user.email})". */
  readonly displayTemplate?: string
  readonly avatarPath?: string
}
