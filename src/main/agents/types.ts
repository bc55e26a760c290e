import type { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { TurnRights } from '@marnu/maker-shared/authority'
import type { AgentStatus } from '@marnu/maker-shared/channels'
import type {
  InteractionDecision,
  InteractionRequest,
  PermissionRequest,
  PermissionUpdate,
} from '@marnu/maker-shared/interactions'
import type { AlwaysAskedAbout, ReviewedPermission, ReviewGround } from '@marnu/maker-shared/permissionReview'
import type { AgentAdapter, InteractionResolver } from '../engine/types'
import type { Router } from '../foundation/router'
import type { SmallSettings } from '../foundation/settings'
import type { HostText } from '../foundation/types'
import type { UsedConversations } from '../localDb/types'
import type { ModelProxy } from '../modelProxy'
import type { LoginProgram, ModelCatalogStore, Providers } from '../providers'
import type { FindSkills } from '../skills/types'
import type { ConnectTools } from '../tools'
import type { AgentBinaries } from './binaries'
import type { CustomizationItems, CustomizationRequest } from './customizations/types'
import type { PiAccessRules, PiToolCall, ToolAnswer } from './pi/permissions'
import type { RegisterAgentProcess } from './processes'
import type { FolderTrust } from './shared/folderTrust'
import type { PendingInteractionsOptions } from './shared/pendingInteractions'

/** What the folder of an agent gives to the app. */
export interface Agent {
  readonly kind: AgentKind
  readonly adapter: AgentAdapter
  /** Whether the user is logged in with the agent's own program. Asked only when that is there. */
  readLogin(): Promise<AgentStatus['login']>
  /** The logins that its program keeps, by the provider that they open. */
  readonly loginPrograms: Readonly<Record<string, LoginProgram>>
  dispose(): void
}

/** What the user wants, as far as the user has said it. */
export interface UserWords {
  readonly text: string
  /** Not everything that was said is in it. */
  readonly isIncomplete: boolean
}

export interface AgentVerdict {
  readonly verdict: 'allow' | 'ask'
  readonly reason?: string
}

/** What counts for the judgement of a tool call beside the question that the user would get. */
export interface ReviewedCall {
  readonly sessionId: string
  readonly agentKind: AgentKind
  readonly workingDir: string
  /** Beside the working directory: folders to work in, and folders to read. */
  readonly writableDirs: readonly string[]
  readonly extraDirs: readonly string[]
  /** Where a command runs; null when nobody can tell. */
  readonly cwd: string | null
  /** The command as it runs, where the question shows it more readably. */
  readonly command?: string
  /** The reviewer of the agent's own program, which is asked before any other model. Null when it gives no verdict. */
  readonly askOwnReviewer?: (said: UserWords, signal: AbortSignal) => Promise<AgentVerdict | null>
  /** The user wants to see a plan before anything is changed. */
  readonly isPlanning?: boolean
  /** Whose turn it is, where that is not the user's at the app: then more is asked. */
  readonly trust?: TurnRights['trust']
  /** The agent's program needs no permission for it: held back is only what always is the user's decision. */
  readonly isFree?: boolean
  /** Nothing keeps it from keys in these folders but the user: asked is also where nobody can tell what it reads. */
  readonly reachesKeys?: boolean
  /** A tool of the app, which says itself what it would do. */
  readonly isOwnTool?: boolean
  /** It would happen on an SSH host, of whose files nothing is known here. */
  readonly isOnHost?: boolean
  readonly signal: AbortSignal
}

export interface PermissionReview {
  readonly verdict: 'allow' | 'block' | 'ask'
  readonly ground: ReviewGround
  /** What it is that makes the user decide. */
  readonly about?: AlwaysAskedAbout
  /** In the words of the model. */
  readonly reason?: string
  /** What "always" would mean, and what keeps it. Missing: the user is asked each time. */
  readonly always?: { readonly grant: PermissionUpdate; readonly keep: () => void }
}

/** Judges in the automatic mode what an agent wants to do; "ask" leaves it to the user. */
export type ReviewPermission = (request: PermissionRequest, call: ReviewedCall) => Promise<PermissionReview>

/** Lets the conversation tell what was decided without the user. */
export type NoteReviewed = (
  sessionId: string,
  request: Pick<PermissionRequest, 'requestId' | 'toolUseId' | 'toolName' | 'input'>,
  decision: ReviewedPermission,
) => void

/** What comes of a verdict: the conversation tells of it, or the user decides and can allow it for good. */
export async function followReview(
  request: PermissionRequest,
  { verdict, ground, about, reason, always }: PermissionReview,
  how: {
    readonly note: (decision: ReviewedPermission) => void
    readonly ask: (request: PermissionRequest) => Promise<InteractionDecision>
  },
): Promise<InteractionDecision> {
  const because = { ground, ...(reason && { reason }) }
  if (verdict !== 'ask') {
    const behavior = verdict === 'allow' ? 'allow' : 'deny'
    how.note({ behavior, ...because })
    return { kind: 'permission', behavior, ...(behavior === 'deny' && reason && { reason }) }
  }
  const decision = await how.ask({
    ...request,
    suggestions: always ? [always.grant] : [],
    metadata: { ...request.metadata, review: { ...because, ...(about && { about }) } },
  })
  if (decision.kind !== 'permission' || decision.behavior === 'deny') return decision
  const { permissionUpdates = [], ...once } = decision
  if (permissionUpdates.length) always?.keep()
  return once
}

/** What an agent that runs on another computer may do on this one. */
export interface LocalAccess {
  /** Who is asked. */
  setResolver(resolver: InteractionResolver | undefined): void
  /** Judges a call, which is named and described as those of pi are. Asks the user where that is needed. */
  decide(call: PiToolCall, requestId: string): Promise<ToolAnswer>
  /** Asks the user something else. */
  ask(request: InteractionRequest): Promise<InteractionDecision>
  /** The agent has taken its call or question back. */
  withdraw(requestId: string, reason?: string): void
  changeMode(mode: string): void
  dismissAll(reason: string): void
  /** What commands start with. Asks the user first where git would run what the folder names. */
  commandEnvironment(): Promise<Readonly<Record<string, string>>>
}

export interface LocalAccessOptions extends Pick<PendingInteractionsOptions, 'log' | 'onDismissed'> {
  readonly sessionId: string
  readonly workingDir: string
  readonly rules: () => PiAccessRules
  readonly trust: () => TurnRights['trust']
}

/** An address of this computer that an agent on another one needs; the headers take the place of those that it sends. */
export interface ReachedAddress {
  readonly address: string
  readonly headers?: Readonly<Record<string, string>>
}

export interface HostCommand {
  readonly command: string
  readonly args: readonly string[]
  readonly cwd: string
  readonly env: Readonly<Record<string, string>>
}

/** A program on a host, with the streams and events of a child process. It outlives connections, and the app. */
export interface HostProcess extends EventEmitter {
  readonly stdin: Writable
  readonly stdout: Readable
  readonly killed: boolean
  readonly exitCode: number | null
  readonly signalCode: NodeJS.Signals | null
  kill(signal: NodeJS.Signals): boolean
}

/** One conversation's place on a host. */
export interface HostedPlace {
  /** Its agent is there since an earlier run of the app, and works, or has said what nobody has stored. */
  readonly goesOn: boolean
  /** Nobody knows just now what the agent does: the line to the host is down. */
  isOutOfReach(): boolean
  /** The address by which the agent there reaches one of this computer. It is always the same for the same name. */
  reach(name: string, target: ReachedAddress): string
  /** Starts the program there, or takes over the one that goes on. */
  start(command: HostCommand, onErrorOutput: (text: string) => void): HostProcess
  /** A name for what the agent has said, the same where that comes again. Nothing for what never does. */
  nameLine(line: string): string | undefined
  /** The agent's latest turn has ended. */
  noteTurnEnd(): void
  /** Lets the agent go on without an app. */
  leave(): void
  /** Ends the agent, also where that has to wait for the line. */
  release(): void
}

/** A computer that is reached by SSH, for the agents that work there. */
export interface AgentHost {
  /** What the user's programs find there. */
  readonly environment: Readonly<Record<string, string>>
  readonly home: string
  /** A folder in which nothing lies. */
  readonly emptyFolder: string
  /** How an agent's program is started there. It is installed when there is none. */
  ensureProgram(kind: AgentKind): Promise<{ readonly command: string; readonly args: readonly string[] }>
  /** Brings a file of this computer there. Answers its path on the host. */
  bringFile(localPath: string): Promise<string>
  /** Asks our own program there. */
  ask(method: string, args: unknown): Promise<unknown>
  hold(sessionId: string, kind: AgentKind): Promise<HostedPlace>
}

/** What every agent is built on. */
export interface AgentDeps {
  /** Connects the SSH host of this id and prepares it for this agent. */
  readonly openHost: (hostId: string, kind: AgentKind) => Promise<AgentHost>
  readonly userDataDir: string
  readonly router: Pick<Router, 'handle' | 'push' | 'serve' | 'serveLater'>
  readonly settings: SmallSettings
  readonly text: HostText
  readonly modelProxy: ModelProxy
  readonly catalog: Pick<
    ModelCatalogStore,
    'getActiveCatalog' | 'disableOverrides' | 'getCatalogModelContextWindow' | 'getModelVisibilityMirrorSnapshot'
  >
  readonly providers: Pick<Providers, 'getModelContextLimit' | 'noteLogin' | 'noteUsage' | 'usageLimitEnd'> &
    Pick<Providers, 'listProviders'> &
    Pick<Providers, 'mayUseLogin' | 'reportLoginRefused' | 'reportLoginAccepted'>
  readonly binaries: Pick<AgentBinaries, 'ensure' | 'getStatus'>
  /** What every agent process starts with. */
  readonly environment: () => Promise<Readonly<Record<string, string>>>
  /** What a program that goes out by itself needs beside it, on the network of this moment. */
  readonly networkEnvironment: () => Promise<Readonly<Record<string, string>>>
  readonly registerProcess: RegisterAgentProcess
  /** What was said in a session, for an agent that has lost its own record of it. */
  readonly readSaid?: (sessionId: string) => Promise<readonly { role: 'user' | 'assistant'; text: string }[]>
  /** Tells what a record of an agent is still needed for. It reads every database. */
  readonly usedConversations: () => Promise<UsedConversations>
  /** Takes what was deleted from these databases out of their files, too. */
  readonly rewriteDatabases: (files: readonly string[]) => Promise<void>
  readonly folderTrust: FolderTrust
  /** Skills, subagents and more that the user and the project have for any agent. */
  readonly findCustomizations: (request: CustomizationRequest) => Promise<CustomizationItems>
  /** The skills that the app gives to every agent, and those that the user has switched off. */
  readonly findSkills: FindSkills
  readonly reviewPermission: ReviewPermission
  readonly noteReviewed: NoteReviewed
  /** How often the user has taken back what an agent's own program had been allowed for good. */
  readonly takenBack: () => number
  /** Opens a page in the user's browser. */
  readonly openAddress?: (address: string) => Promise<{ readonly success: boolean }>
  /** The app's own tools, and the servers that the user has added. */
  readonly connectTools?: ConnectTools
  /** Of what lies below these folders, what a review may read: the real path behind a path, or null. */
  readonly reviewReadAccess: (folders: readonly string[]) => (absolutePath: string) => Promise<string | null>
}
