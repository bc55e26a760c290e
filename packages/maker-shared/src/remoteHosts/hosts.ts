import type { AgentProxy, AgentProxyTunnel } from './agentProxy'

/** Computers that the user reaches by SSH. */

export type RemoteHostStatus = 'disconnected' | 'connecting' | 'authenticating' | 'ready' | 'reconnecting' | 'failed'

/** The key that a host showed isn't the one on record. Both as fingerprints, "SHA256:…". */
export interface HostKeyMismatch {
  readonly host: string
  readonly trusted: string
  readonly presented: string
}

export const SSH_LOGIN_METHODS = ['agent', 'key'] as const
/** Through the user's SSH agent, or with a key file. */
export type SshLoginMethod = (typeof SSH_LOGIN_METHODS)[number]

/** What pages see of a host: neither paths of keys nor what the login rests on. */
export interface RemoteHostView {
  /** The alias in the user's SSH configuration. */
  readonly id: string
  readonly displayName?: string
  readonly hostname: string
  readonly port: number
  readonly user: string
  readonly authMethod: SshLoginMethod
  /** Its name without the folders. */
  readonly identityFileName?: string
  /** The configuration file that has it. */
  readonly source: string
  /** It was added in the settings, which can change it. */
  readonly managedByMarnu: boolean
  readonly status: RemoteHostStatus
  readonly statusChangedAt: number
  readonly lastError?: string
  readonly hostKeyMismatch?: HostKeyMismatch
  /** The app connects with it as soon as it starts. */
  readonly autoConnect: boolean
  readonly agentProxy?: AgentProxy
  readonly agentProxyTunnel?: AgentProxyTunnel
}

/** Why the SSH configuration can't be read. */
export interface SshConfigProblem {
  readonly path: string
  readonly kind: 'limit' | 'syntax' | 'io'
  readonly message: string
  readonly recoveryHint: string
}

export interface RemoteHostList {
  readonly hosts: readonly RemoteHostView[]
  readonly warnings: readonly string[]
  readonly problem?: SshConfigProblem
}

/** How a host that the settings have added is reached. */
export interface RemoteHostInput {
  readonly hostname: string
  readonly port: number
  readonly user: string
  readonly authMethod: SshLoginMethod
  /** Missing: it stays as it is. Null: there is none any more. */
  readonly identityFile?: string | null
}

/** The user's own wishes for a host, kept beside the configuration. Null takes one back. */
export interface RemoteHostPreferences {
  readonly displayName?: string | null
  readonly autoConnect?: boolean
  readonly agentProxy?: AgentProxy | null
}

/** A key pair in the user's SSH folder. */
export interface LocalSshKey {
  readonly privateKeyPath: string
  readonly pubkeyPath: string
  readonly type: string
  readonly comment: string
  readonly fingerprintSha256?: string
  readonly inAgent: boolean
  readonly mtimeIso?: string
}

export interface GeneratedSshKey {
  readonly privateKeyPath: string
  readonly pubkeyPath: string
  readonly pubkeyContent: string
  readonly fingerprintSha256: string
}

export interface SshAgentFailure {
  readonly reason: 'agent_unavailable' | 'bad_passphrase' | 'no_such_file' | 'other'
  readonly hint: string
}

const HOST_ALIAS = /^[\p{L}\p{N}_][\p{L}\p{N}_.@:+-]{0,99}$/u
const HOST_ADDRESS = /^[\p{L}\p{N}_:][\p{L}\p{N}_.:%-]{0,254}$/u
const USER_NAME = /^[\p{L}\p{N}_.][\p{L}\p{N}_.@\\+$-]{0,99}$/u

// What stands in these never ends a line, begins an option or means a pattern.
export const isHostAlias = (text: string) => HOST_ALIAS.test(text)
export const isHostAddress = (text: string) => HOST_ADDRESS.test(text)
export const isRemoteUser = (text: string) => USER_NAME.test(text)
export const isPort = (value: number) => Number.isInteger(value) && value >= 1 && value <= 65535

export interface RemoteFolderEntry {
  readonly name: string
  readonly path: string
  /** A link counts as what it leads to. */
  readonly kind: 'dir' | 'file'
  readonly size: number
  readonly mtimeMs: number
}

/** A folder on a host. */
export interface RemoteFolder {
  readonly resolvedPath: string
  /** Null at the top. */
  readonly parent: string | null
  readonly entries: readonly RemoteFolderEntry[]
  /** There are more, which nobody would read. */
  readonly isCut: boolean
}

export type RemotePathStatus =
  | { readonly kind: 'missing'; readonly resolvedPath: string }
  | {
      readonly kind: RemoteFolderEntry['kind']
      readonly resolvedPath: string
      readonly size: number
      readonly mtimeMs: number
    }
