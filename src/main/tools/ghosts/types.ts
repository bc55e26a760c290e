import type { InstalledGhost } from '../../ghosts/types'

export type FoundGhost =
  | { readonly ok: true; readonly ghost: InstalledGhost }
  | { readonly ok: false; readonly errorCode: string; readonly message: string }

/** Which plug-ins the sessions of a folder may use. */
export interface GhostAccess {
  list(workingDir: string): readonly InstalledGhost[]
  /** By id. Where several have it, the namespace tells which; null is the root one. */
  find(reference: string, workingDir: string, namespace?: string | null): FoundGhost
}

export interface ConnectionRequest {
  readonly kind: string
  readonly id: string
  readonly namespace?: string | null
  /** Also where there is a login already. */
  readonly reauthorize: boolean
}

/** Leads the user through what a plug-in needs before it can work. It resolves once that is done, or won't be. */
export type EnsureSetup = (
  ghost: InstalledGhost,
  wish: { readonly sessionId: string | undefined; readonly signal: AbortSignal },
) => Promise<{ readonly ok: true } | { readonly ok: false; readonly errorCode: string; readonly message: string }>

export type DescribeNamedFiles = (
  text: string,
  of: { readonly ghostKey: string; readonly sessionId: string },
) => Promise<string>

/** Shows media of an answer in the conversation, by their addresses in the media store. */
export type ShowMedia = (ghost: InstalledGhost, sessionId: string, addresses: readonly string[]) => Promise<void>
