import type { IncomingHttpHeaders } from 'node:http'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type {
  CustomProviderModel,
  LoginPage,
  ModelContextTarget,
  ProviderView,
  SubscriptionAccount,
} from '@marnu/maker-shared/channels/providers'
import type { Hook } from '@marnu/maker-shared/hook'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import type { UsageWindow } from '@marnu/maker-shared/subscriptionUsage'
import type { DiscoveredModel } from '@marnu/model-providers/merge'
import type { HeaderMap, OwnerScopeKey } from '../accounts/types'
import type { ModelAnswer } from '../modelProxy/types'
import type { ModelCatalogStore } from './catalog/types'
import type { CustomProviders } from './customProviders'
import type { ProviderGroups } from './groups'
import type { RefusedRequest } from './upstreamProblems'

/** What an agent asks of a model that another computer answers for. */
export interface ElsewhereRequest {
  readonly agent: AgentKind
  readonly sessionId: string
  readonly providerId: string
  /** Of the address that the agent has asked, with its query. */
  readonly path: string
  readonly headers: IncomingHttpHeaders
  /** JSON. */
  readonly body: string
}

/** The beginning of an answer. Where there is none, the error's message says what the user can do about it. */
export type AnswerElsewhere = (request: ElsewhereRequest, signal?: AbortSignal) => Promise<ModelAnswer>

/** The login of one provider, as the app itself keeps it. */
export interface ProviderLogin {
  isLoggedIn(): boolean
  /** The request headers that prove the login, in lower case and valid now; null without a login. */
  readHeaders(agent: AgentKind): Promise<HeaderMap | null>
  /** The models of the account, where the service tells them. Null: the login has changed since. */
  listModels?(): Promise<readonly CustomProviderModel[] | null>
  /** What it told last, also in an earlier run of the app. */
  readKnownModels?(): readonly CustomProviderModel[] | null
}

export interface LoginWatch {
  readonly signal: AbortSignal
  readonly onPage: (page: LoginPage) => void
}

/** What an agent's program can do about the login that it keeps. */
export interface LoginProgram {
  /** Resolves when the user has signed in with the browser, and rejects when they never will. */
  signIn(watch: LoginWatch): Promise<void>
  /** The same with a code, for a browser elsewhere. */
  signInWithCode?(watch: LoginWatch): Promise<void>
  signOut(): Promise<void>
  /** Renews a login whose token has run out, and answers the new one. Without it the user has to sign in again. */
  renew?(): Promise<string>
  /** The models that the program itself offers with this login. */
  listModels?(): Promise<readonly DiscoveredModel[]>
  /** What is used of the subscription behind the login; null when that has no limits of its own. */
  readUsage?(): Promise<UsageReport | null>
}

export interface UsageReport {
  readonly windows: readonly UsageWindow[]
  /** There are no others. */
  readonly isComplete: boolean
}

/** A request is about to go there. */
export interface NeededServer {
  readonly providerId: string
  readonly modelId: string
  /** Nobody has answered the request. */
  readonly hasRefused: boolean
}

/** Looks after the providers that come with the owner's account. */
export interface AccountService {
  /** The provider has refused this key. Answers the one to go on with; null when there is nothing better. */
  renewKey(providerId: string, refusedKey: string): Promise<string | null>
  /** Asks anew which providers and models the account has. */
  refreshModels(): Promise<void>
}

/** The model providers that the active owner has: which they are, how they are reached, and with which secrets. */
export interface Providers {
  /** The merged catalog, with the owner's own providers in it. */
  readonly catalog: ModelCatalogStore
  /** As windows see them, without any secret. */
  listProviders(): readonly ProviderView[]
  /**
   * The request headers of a provider's login; null when there is none that can be used. Keys that the user entered lie
   * in the accounts' secrets, headers in the catalog's routing.
   */
  readLoginHeaders(providerId: string, agent: AgentKind): Promise<HeaderMap | null>
  /** True when the provider has the key or login that it needs. */
  isConnected(providerId: string): boolean
  /** True while the provider's address or credentials are being changed: it has no route then. */
  isProviderRouteMutationInProgress(providerId: string): boolean
  /** Changes the key of a provider: it has no route until that is done, and everybody hears of the new one. */
  whileKeyChanges(providerId: string, change: () => Promise<void>): Promise<void>
  /** Why the provider serves nobody for the time being, in words for the user and the agent; undefined while it does. */
  findOutage(providerId: string): string | undefined
  /**
   * The provider answered 401 or 403 to a request with these headers. Windows say so until something works again, unless
   * the login gets another token. Resolves when that is settled.
   */
  reportLoginRefused(
    providerId: string,
    agent: AgentKind,
    refused: { readonly status: number; readonly headers: HeaderMap },
  ): Promise<void>
  /** The provider has answered as it should. */
  reportLoginAccepted(providerId: string): void
  /** The provider has refused a request with this status. Windows say so where that is about the provider itself. */
  reportProviderUpstreamError(providerId: string, agent: AgentKind, refused: RefusedRequest): void
  /** The user lets another model of the provider describe pictures to one that sees none. */
  describesImages(): boolean
  /** The context window that the user has set, as far as the model goes; or null. */
  getModelContextLimit(target: ModelContextTarget): number | null
  /** Told after the list, a connection or a context limit changed. The answer ends it. */
  onProvidersChanged(listener: () => void): () => void
  /** Told when the user has removed a provider, or the key of one that ships. The answer ends it. */
  onProviderRemoved(listener: (providerId: string) => void): () => void
  /** Takes the owner's own providers into the catalog. Call it whenever an owner's database became ready. */
  startForOwner(scope: OwnerScopeKey): Promise<void>

  /** Providers that step in for each other. */
  readonly groups: ProviderGroups
  /** Supplied by whoever runs the agents' programs. */
  readonly loginPrograms: Hook<(providerId: string) => LoginProgram | null>
  /** Says who is logged in with an agent's own program now. */
  noteLogin(providerId: string, account: SubscriptionAccount | null): void
  /** False when the login that the program keeps is another owner's, or was given up. */
  mayUseLogin(providerId: string): boolean
  /** Says how much of a subscription is used. */
  noteUsage(providerId: string, report: UsageReport): void
  /** When a used-up subscription allows work with the model again, as far as that is known. */
  usageLimitEnd(providerId: string, model: string): number | null
  /** Supplied by whoever knows the owner's account. */
  readonly accountService: Hook<() => AccountService | null>
  renewKey: AccountService['renewKey']
  /** Those that come with the owner's account, from now on and with the next start. */
  replaceAccountProviders(scope: OwnerScopeKey, providers: readonly CatalogProvider[]): void
  /** The same for those that others let the owner use. */
  replaceSharedProviders(scope: OwnerScopeKey, providers: readonly CatalogProvider[]): void
  /** Its models, or those of who stands in for it, belong to somebody else, whose computer sees all that they read. */
  isReadByOthers(providerId: string): boolean
  /** Supplied by whoever reaches the computers that answer for providers of others. */
  readonly answerElsewhere: Hook<AnswerElsewhere>
  /** Somebody has stored another key for the provider, or taken it away. */
  noteNewKey(providerId: string): void
  /** The provider has no route until the work is done. */
  changeRoute<T>(providerId: string, work: () => Promise<T>): Promise<T>
  /** Those that the owner has added, as they are stored. */
  readonly customProviders: CustomProviders
  /** Supplied by whoever runs servers on this computer: has the provider's one running, or says why that can't be. */
  readonly localServers: Hook<(needed: NeededServer) => Promise<string | undefined>>
  startServer(needed: NeededServer): Promise<string | undefined>
  /** An answer of a server on this computer is on its way, until the function that comes back is called. */
  beginAnswer(providerId: string): () => void
  isAnswering(providerId: string): boolean
  dispose(): void
}
