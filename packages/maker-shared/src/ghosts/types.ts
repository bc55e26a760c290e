import type { GhostManifest } from './manifest'

/** How the makers of a package are known. */
export interface GhostTrust {
  readonly level: 'marnu-official' | 'reviewed' | 'verified-publisher' | 'unverified'
  readonly publisherSigned: boolean
  readonly publisherVerified: boolean
  readonly reviewed: boolean
  readonly publisherName?: string
  readonly publisherKeyId?: string
  readonly reviewerName?: string
  /** Signed by a reviewer whom nobody here knows. */
  readonly unknownReviewer?: boolean
}

/** What runs a plug-in's logic: it rests until it is needed. "fused": it crashed too often to be started again. */
export type GhostState = 'asleep' | 'starting' | 'running' | 'crashed' | 'fused'

/** An installed plug-in as the windows know it. */
export interface InstalledGhostView {
  readonly key: string
  readonly manifest: GhostManifest
  readonly isEnabled: boolean
  readonly isBuiltin: boolean
  readonly namespace: string | null
  readonly trust: GhostTrust
  /** Of what the user has agreed to; another one after each installation. */
  readonly revision: string
  readonly iconDataUrl?: string
  /** The user lets it start tasks of its own. */
  readonly mayStartTasks?: boolean
  /** It is no longer supported. The text says what to do instead. */
  readonly retirement?: { readonly id: string; readonly message: string; readonly isUnread: boolean }
  /** Logins that ended because the plug-in now signs in as another program. */
  readonly oauthAuthorizationExpired?: { readonly expiredAccountCount: number }
  /** Nothing else signs it in there. */
  readonly hasLoginRunOut?: true
  readonly oauthScopeStale?: { readonly secretKey: string; readonly missingScopeCount: number }
}

/** What goes to the logic of a plug-in and comes from it to answer calls of its tools. */
export type GhostToolMessage =
  | { readonly type: 'tool-call'; readonly tool: string; readonly args: object; readonly callId: string }
  | { readonly type: 'tool-progress'; readonly callId: string }
  | { readonly type: 'tool-result'; readonly callId: string; readonly ok: true; readonly result?: unknown }
  | {
      readonly type: 'tool-result'
      readonly callId: string
      readonly ok: false
      readonly errorCode: string
      readonly message: string
    }

export type GhostCallResult =
  | { readonly ok: true; readonly result: unknown }
  | { readonly ok: false; readonly errorCode: string; readonly message: string }
