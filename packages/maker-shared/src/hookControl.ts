import type { AgentKind } from './agentKinds'
import type { PermissionMode } from './permissionModes'

// The company's relay, through which Slack, X and the company's Telegram bot reach agents.

/** The services that it connects, each by a connection of its own. */
export const HOOK_PROVIDERS = ['slack', 'telegram', 'x'] as const
export type HookProvider = (typeof HOOK_PROVIDERS)[number]

/** What its tasks may do unasked, at most. */
export const HOOK_MODES = ['ask', 'acceptEdits'] as const satisfies readonly PermissionMode[]
export type HookMode = (typeof HOOK_MODES)[number]

/** Who reaches this computer: a workspace of Slack, or an account. */
export interface HookAccount {
  readonly id: string
  readonly name: string
  readonly userName: string | null
  /** Its messages reach another computer now. */
  readonly isDisplaced?: boolean
}

/** An account that is just being connected, or could not be. */
export interface HookPendingBind {
  /** "waiting": the user has to agree on a page. */
  readonly state: 'pending' | 'waiting' | 'failed' | 'expired'
  readonly message: string | null
  /** There is a page to open. */
  readonly canOpen: boolean
}

/** How the company's Telegram bot behaves. */
export const HOOK_BEHAVIORS = ['emojiReactions', 'replyQuoteDm', 'replyQuoteGroup'] as const
export type HookBehavior = Readonly<Record<(typeof HOOK_BEHAVIORS)[number], boolean>>

/** Pages in the browser: to agree on the connection, of the account, and to add the bot to a group. */
export const HOOK_PAGES = ['bind', 'account', 'group'] as const
export type HookPage = (typeof HOOK_PAGES)[number]

export interface HookProviderView {
  readonly provider: HookProvider
  readonly enabled: boolean
  readonly status: 'disabled' | 'connecting' | 'connected' | 'error'
  readonly accounts: readonly HookAccount[]
  readonly pendingBind: HookPendingBind | null
  /** Another workspace can be added to those that are there. */
  readonly canAdd: boolean
  /** Of X: the folder that it reaches. Without one its tasks run in none. */
  readonly defaultWorkspace: string | null
  /** Null where there is nothing to choose. */
  readonly behavior: HookBehavior | null
}

/** With which agent and model tasks begin in a folder. */
export interface HookModel {
  readonly agentKind: AgentKind
  readonly model: string
  readonly name: string
}

export interface HookControlSnapshot {
  /** Those for which the cloud of this account has a relay. Without any there is nothing to show. */
  readonly providers: readonly HookProviderView[]
  /** The folders that it reaches, by the names that the chats know. */
  readonly workspaces: Readonly<Record<string, string>>
  /** Of those for which something else was chosen than new sessions begin with. */
  readonly models: Readonly<Record<string, Pick<HookModel, 'agentKind' | 'model'>>>
  readonly mode: HookMode
  /** Slack is told when this computer comes and goes. */
  readonly lifecycleAnnouncement: boolean
}
