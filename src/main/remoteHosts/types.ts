import type { Duplex } from 'node:stream'
import type { HostKeyMismatch, RemoteHostStatus } from '@marnu/maker-shared/remoteHosts/hosts'
import type { SFTPWrapper } from 'ssh2'
import type { Unsubscribe } from '../../shell/types'

/** A host as the user's SSH configuration has it. */
export interface SshHostConfig {
  /** The alias: one host has one. */
  readonly id: string
  readonly alias: string
  readonly hostname: string
  readonly port: number
  readonly user: string
  readonly authMethod: 'key' | 'agent'
  /** With "agent" it names the agent's key to use. */
  readonly identityFile?: string
  readonly proxyJump?: string
  readonly hostKeyAlias?: string
  /** The configuration file that has it. */
  readonly source: string
  readonly managedByMarnu: boolean
  readonly sshAuthentication?: SshAuthenticationSettings
}

export interface SshAuthenticationSettings {
  readonly marker?: string
  readonly identityAgent?: string
  readonly identitiesOnly: boolean
  readonly configuredIdentityFiles: readonly string[]
  /** Without it the agent may offer all its keys. */
  readonly allowedAgentFingerprints?: readonly string[]
  /** Why nobody can log in there as it is configured. */
  readonly unsupportedReason?: string
}

/** Where hosts come from. Read anew before each connection. */
export type ReadHostConfigs = () => Promise<readonly SshHostConfig[]>

/** What SSH itself makes of the configuration: asked for each login. */
export type ResolveHostConfig = (config: SshHostConfig) => Promise<SshHostConfig>

export interface HostSnapshot {
  readonly config: SshHostConfig
  readonly status: RemoteHostStatus
  readonly lastError?: string
  readonly statusChangedAt: number
  readonly hostKeyMismatch?: HostKeyMismatch
}

export interface RemoteExecResult {
  readonly exitCode: number
  readonly stdout: string
  readonly stderr: string
}

export interface RemoteChannel {
  write(bytes: Uint8Array | string): void
  /** Closes the command's standard input. */
  end(): void
  kill(): void
  onStdoutBytes(listener: (bytes: Buffer) => void): Unsubscribe
  onStderr(listener: (text: string) => void): Unsubscribe
  onClose(listener: (end: { readonly code: number | null }) => void): Unsubscribe
  onError(listener: (error: Error) => void): Unsubscribe
}

/** One connection to a host, which comes back by itself after a break. */
export interface RemoteHost {
  readonly id: string
  readonly config: SshHostConfig
  connect(): Promise<void>
  disconnect(): Promise<void>
  getStatus(): RemoteHostStatus
  snapshot(): HostSnapshot
  onStatus(listener: (status: { readonly status: RemoteHostStatus; readonly lastError?: string }) => void): Unsubscribe
  exec(
    command: string,
    options?: { readonly input?: Uint8Array | string; readonly timeoutMs?: number; readonly label?: string },
  ): Promise<RemoteExecResult>
  execStream(
    command: string,
    options?: { readonly pty?: boolean; readonly env?: Readonly<Record<string, string>>; readonly timeoutMs?: number },
  ): Promise<RemoteChannel>
  /** A command's input and output as one stream, which waits for whoever is slower. */
  openCommand(command: string): Promise<Duplex>
  /** A Unix socket on the host, as a stream. */
  openSocket(path: string): Promise<Duplex>
  /** The host's files. Whoever asks ends it. */
  openSftp(): Promise<SFTPWrapper>
  /** A port on the host's loopback that leads to one reachable from here. */
  ensureRemoteForward(target: {
    readonly localHost: string
    readonly localPort: number
    readonly preferredRemotePort?: number
    readonly onRearmed?: (remotePort: number) => void
  }): Promise<{ readonly remotePort: number; close(): Promise<void> }>
}

export interface SshPool {
  get(id: string): RemoteHost | undefined
  /** Connects where needed. Fails with an `IpcError` that says why. Unattended: nobody is asked about a new key. */
  connect(id: string, options?: { readonly isUnattended?: boolean }): Promise<RemoteHost>
  list(): readonly HostSnapshot[]
  /** Takes over what the configuration says now. Who has just read it says what it has. */
  refresh(configs?: readonly SshHostConfig[]): Promise<void>
  ensureHydrated(): Promise<void>
  onStatus(listener: (snapshot: HostSnapshot) => void): Unsubscribe
  close(): Promise<void>
}
