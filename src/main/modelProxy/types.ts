import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ModelCatalog } from '@marnu/maker-shared/modelCatalog'
import type { ImageCodec } from '@marnu/model-bridges/images/codec'
import type { Accounts } from '../accounts/types'
import type { Network } from '../foundation/network'
import type { AnswerElsewhere, NeededServer, ProviderGroups } from '../providers'
import type { ModelAnswer, OthersRequest } from './forOthers'
import type { PiModelsFile } from './pi/modelsFile'

export type { ModelAnswer, OthersRequest, WantedModel } from './forOthers'

export type HeaderMap = Readonly<Record<string, string>>

/** The logins that routes need. Keys that the user entered are read from the accounts' secrets. */
export interface RouteCredentials {
  /** The request headers of a provider's login for this agent, lower-case names; null when nobody is logged in. */
  readLoginHeaders(providerId: string, agent: AgentKind): Promise<HeaderMap | null>
  /** It has the key or the login that it needs. */
  isConnected(providerId: string): boolean
  /** The provider's address or credentials are being changed just now. */
  isProviderRouteMutationInProgress(providerId: string): boolean
  /** Why the provider serves nobody for the time being, in words for the user; undefined while it does. */
  findOutage(providerId: string): string | undefined
  /** Has the provider's server on this computer running, or says why that can't be, in words for the user. */
  startServer(needed: NeededServer): Promise<string | undefined>
  /** An answer of that server is on its way, until the function that comes back is called. */
  beginAnswer(providerId: string): () => void
  /** An upstream answered 401 to this key. Answers a newer one; null when there is nothing better. */
  renewKey(providerId: string, refusedKey: string): Promise<string | null>
  /** An upstream answered 401 or 403 to a request with these headers. */
  reportLoginRefused(providerId: string, agent: AgentKind, refused: { status: number; headers: HeaderMap }): void
  reportLoginAccepted(providerId: string): void
  reportProviderUpstreamError(providerId: string, agent: AgentKind, refused: { status: number; bodyText: string }): void
  /** The user lets another model of the provider describe pictures to one that sees none. */
  describesImages(): boolean
  /** Asks the computer that answers for a provider of somebody else. */
  readonly answerElsewhere: { call: AnswerElsewhere }
  /** Who stands in for a provider that has reached a limit. */
  readonly groups: Pick<ProviderGroups, 'prepare' | 'pick' | 'answer' | 'noteRequest' | 'noteLimit' | 'noteFailure'>
}

export interface ModelProxyOptions {
  readonly network: Pick<Network, 'dispatcherFor' | 'resolveProxy' | 'explainFailure'>
  readonly accounts: Pick<
    Accounts,
    'activeOwnerScopeKey' | 'isOwnerScopeCurrent' | 'isAppSessionBoundaryPending' | 'getAppCapabilities'
  > & { readonly secrets: Pick<Accounts['secrets'], 'readCustomProviderKey' | 'providerKeys'> }
  readonly catalog: { getActiveCatalog(): ModelCatalog; getSelectableCatalog(): ModelCatalog }
  readonly providers: RouteCredentials
  /** When a used-up subscription allows work with the model again, for refusals that don't say so. */
  readonly usageLimitEnd?: (providerId: string, model: string) => number | null
  /** Where pictures are made smaller; by default in this process. */
  readonly loadImageCodec?: () => Promise<ImageCodec | undefined>
  /** A provider could not be reached, though it may be at the next try. */
  readonly onUnreachable?: (error: unknown) => void
}

/** What an agent session runs on. */
export interface SessionRoute {
  /** Missing: the one provider that offers the model. */
  readonly providerId?: string | null
  readonly model: string
}

export interface SessionRouteRequest extends SessionRoute {
  /** Marnu's id of the session. */
  readonly sessionId: string
}

export interface CodexRouteRequest extends SessionRouteRequest {
  /** What subagents may be given beside the session's own model: the provider of each, by the model's id. */
  readonly subagentModels?: ReadonlyMap<string, string>
}

/** A process's way to its models. It ends with `release`, or with the proxy. */
interface AgentAccess {
  /** Leads the following requests of the running process elsewhere. False: only a new process can go there. */
  changeRoute(route: SessionRoute): boolean
  release(): void
}

interface ProcessAccess extends AgentAccess {
  /** Variables for the agent process; they win over whatever the adapter collects elsewhere. */
  readonly env: Readonly<Record<string, string>>
}

export interface ClaudeCodeAccess extends ProcessAccess {
  /** For the agent's model option: the model as Claude Code has to be told it. */
  readonly model: string
  /** Claude Code uses a login of its own and doesn't pass the proxy. */
  readonly usesOwnLogin: boolean
}

export interface CodexAccess extends AgentAccess {
  readonly model: string
  /**
   * What Codex records as the provider of the thread: one id for all that the proxy serves, another for a login of Codex's
   * own. A thread can't change between the two; it goes on as a fork.
   */
  readonly modelProvider: string
  /**
   * The provider's entry in Codex's configuration and the context window of the model, for the "config" of `thread/start`
   * and `thread/resume`; empty with a login of Codex's own.
   */
  readonly config: Readonly<Record<string, unknown>>
  readonly usesOwnLogin: boolean
  /** The user has changed the provider since: a thread has to be opened anew with another configuration. */
  isOutdated(): boolean
}

export interface PiAccess extends ProcessAccess {
  /** What `--provider` and `--model` say. */
  readonly provider: string
  readonly model: string
  /** The content of "models.json" in pi's configuration folder. It names the token's variable, not the token. */
  readonly modelsFile: PiModelsFile
  /** The names of any route in that file, for `set_model`. */
  nameOf(route: SessionRoute): { readonly provider: string; readonly model: string } | undefined
}

/** Where the app itself puts questions to a model, in Anthropic's Messages whatever the provider speaks. */
export interface MessagesAccess {
  readonly address: string
  release(): void
}

export interface ModelProxy {
  /** Binds the port. Everything below does it by itself when needed. */
  start(): Promise<void>
  dispose(): Promise<void>
  /** The address of the proxy for agent processes that identify themselves by headers. Throws before `start`. */
  getClaudeEndpoint(): string
  prepareClaudeCode(request: SessionRouteRequest): Promise<ClaudeCodeAccess>
  prepareCodex(request: CodexRouteRequest): Promise<CodexAccess>
  preparePi(request: SessionRouteRequest): Promise<PiAccess>
  /** `agent`: whose way to the provider the questions take. */
  prepareMessages(agent: AgentKind, request: SessionRouteRequest): Promise<MessagesAccess>
  /** Answers a request of an agent on another computer with the credentials of this one. */
  answerOthers(request: OthersRequest): Promise<ModelAnswer>
  /** The error of a session's turn with the time until when its provider refuses, where the agent has lost that. */
  addLimitEnd(error: AgentErrorData, sessionId: string): AgentErrorData
}
