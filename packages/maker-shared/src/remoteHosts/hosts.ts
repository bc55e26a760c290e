/** Computers that the user reaches by SSH. */

export type RemoteHostStatus = 'disconnected' | 'connecting' | 'authenticating' | 'ready' | 'reconnecting' | 'failed'

/** The key that a host showed isn't the one on record. Both as fingerprints, "SHA256:…". */
export interface HostKeyMismatch {
  readonly host: string
  readonly trusted: string
  readonly presented: string
}

/** What pages see of a host: neither paths of keys nor what the login rests on. */
export interface RemoteHostView {
  /** The alias in the user's SSH configuration. */
  readonly id: string
  readonly displayName?: string
  readonly hostname: string
  readonly port: number
  readonly user: string
  readonly status: RemoteHostStatus
  readonly lastError?: string
  readonly hostKeyMismatch?: HostKeyMismatch
}
