import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import type { GhostCallResult, GhostState, GhostTrust, InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import type { PageFileAnswer, SiteRequest } from '../../shell/types'
import type { GhostConsentPrompt } from './installed/consent'

/** A plug-in that the user has installed, with what he has agreed to. Its key names it everywhere. */
export interface InstalledGhost {
  readonly key: string
  /** As it was approved, in the app's language. */
  readonly manifest: GhostManifest
  readonly dir: string
  readonly enabled: boolean
  readonly builtin: boolean
  readonly namespace: string | null
  readonly trust: GhostTrust
  /** Another one with each approval: whoever worked for the former one has nothing to do with this one. */
  readonly revision: string
  /** Verified copies of its skills. */
  readonly approvedSkillRoot?: string
  readonly taskCapabilityApproved?: boolean
  readonly iconDataUrl?: string
  readonly retirement?: InstalledGhostView['retirement']
}

/** The plug-ins of one owner. */
export interface InstalledGhosts {
  list(): readonly InstalledGhost[]
  find(key: string): InstalledGhost | undefined
  /** After each installation, update, removal and change of a switch. */
  onChanged(listener: (ghosts: readonly InstalledGhost[]) => void): () => void
}

/** Asks a plug-in's logic. A message without an answer is answered with undefined. */
export type GhostSlot = (request: GhostSlotRequest) => unknown

export interface GhostSlotRequest {
  readonly ghost: InstalledGhost
  /** From outside: every part of it can be anything. */
  readonly message: Readonly<Record<string, unknown>>
  /** Aborts when the plug-in is stopped, changed or removed. */
  readonly signal: AbortSignal
}

/** What a plug-in may ask of the host, by the type of its message. */
export interface GhostSlots {
  /** Two for one type are a mistake. */
  add(type: string, slot: GhostSlot): void
}

/** Runs the logic of plug-ins, each in a page that nobody sees. */
export interface GhostRuntime {
  /** Starts it where it isn't running. */
  spawn(key: string): Promise<{ readonly ok: true } | { readonly ok: false; readonly reason: string }>
  stateOf(key: string): GhostState
  states(): Readonly<Record<string, GhostState>>
  onStateChanged(listener: (key: string, state: GhostState) => void): () => void
  /** False: it isn't running, or the message is too long for it. */
  send(key: string, message: object): boolean
  /** Forgets its crashes, so that it may start again. */
  resetFuse(key: string): void
  stop(key: string): Promise<void>
  /** Somebody still needs it: it doesn't rest meanwhile. The answer lets it go. */
  keepAwake(key: string): () => void
}

export interface GhostCall {
  readonly ghostKey: string
  readonly tool: string
  readonly args: object
  /** The session whose agent calls. */
  readonly sessionId?: string
  /** The agent's own id of the call, under which the conversation shows it. */
  readonly toolUseId?: string
  readonly signal?: AbortSignal
}

/** A call as others know it while it lasts. */
export interface PendingGhostCall {
  readonly callId: string
  readonly ghostKey: string
  readonly tool: string
  readonly sessionId?: string
  readonly toolUseId?: string
  /** Aborts when the call has ended, however it ended. */
  readonly signal: AbortSignal
}

/** Calls of plug-ins' tools. */
export interface GhostCalls {
  callGhostTool(call: GhostCall): Promise<GhostCallResult>
  /** Undefined when it has ended, or belongs to another plug-in. */
  findPending(ghostKey: string, callId: unknown): PendingGhostCall | undefined
  isBusy(ghostKey: string): boolean
  onStarted(listener: (call: PendingGhostCall) => void): () => void
  /** While somebody works for the call, its time limit rests. The answer lets it run again. */
  hold(ghostKey: string, callId: string): (() => void) | undefined
}

export type GhostSiteRequest = SiteRequest

/** Each plug-in has a site of its own. Its logic, panels and settings page load from there and reach nothing else. */
export interface GhostSites {
  /** Of a plug-in that is enabled. It changes with each approval, and what pages have stored there goes. */
  originOf(key: string): string | undefined
  /**
   * Serves a path of every plug-in's site, such as "/media/"; the request has the path after it. Where the answer is null,
   * a file of the package is served, as for all other paths.
   */
  serve(prefix: string, handler: GhostSiteHandler, findMedia?: FindGhostMedia): void
  /** What a page of a plug-in shows at this address of its site; undefined for what isn't the plug-in's to show. */
  mediaAt(address: string): Promise<GhostPageMedia | undefined>
}

/** Which medium stands at such an address, by the path after the prefix, so that it can be taken along. */
export type FindGhostMedia = (ghost: InstalledGhost, path: string) => Promise<GhostPageMedia | undefined>

export type GhostSiteHandler = (ghost: InstalledGhost, request: GhostSiteRequest) => Promise<PageFileAnswer | null>

/** A picture or film that stands in a page of a plug-in, as the app knows it. */
export interface GhostPageMedia {
  readonly ghostKey: string
  /** Its address in the media store. */
  readonly url: string
  readonly kind: 'image' | 'video'
  readonly path: string
  readonly name: string
  readonly ext: string
  readonly mimeType: string
  readonly size: number
}

export type ForgeResult =
  | ({ readonly ok: true } & Readonly<Record<string, unknown>>)
  | { readonly ok: false; readonly errorCode: string; readonly message: string }

export const FORGE_TEMPLATES = ['plain', 'agent-action', 'node-json-rpc', 'node-mcp'] as const

export interface ForgeScaffoldRequest {
  readonly id: string
  readonly name: string
  readonly description?: string | undefined
  readonly author?: string | undefined
  readonly template?: (typeof FORGE_TEMPLATES)[number] | undefined
}

/** Who asks the user about an installation that an agent has begun, and until when it may go on. */
export interface ForgeInstallTask {
  readonly prompt: GhostConsentPrompt
  /** Throws once the agent may no longer install anything. */
  readonly assertCurrent: () => Promise<void>
}

/** Plug-ins in the making. All folders and files are whole paths that the session may change. */
export interface GhostForge {
  /** How a plug-in is made, in Markdown. */
  readGuide(): Promise<string>
  /** Writes the files to begin with into a folder that is empty or not there yet. */
  scaffold(folder: string, root: string, request: ForgeScaffoldRequest): Promise<ForgeResult>
  /** Makes one file of it, which others can install. */
  pack(folder: string, root: string, iconSource?: string): Promise<ForgeResult>
  install(folder: string, root: string, task: ForgeInstallTask, iconSource?: string): Promise<ForgeResult>
}
