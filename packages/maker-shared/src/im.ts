import type { AgentKind } from './agentKinds'
import type { PermissionMode } from './permissionModes'

/** The chat apps in which the user can write to agents, each through a bot of the user's own. */
export const IM_CHANNELS = ['telegram', 'discord', 'feishu', 'dingtalk', 'wecom', 'wechat'] as const
export type ImChannel = (typeof IM_CHANNELS)[number]

export const isImChannel = (value: unknown): value is ImChannel => IM_CHANNELS.some((channel) => channel === value)

export type ImConnectorStatus =
  /** No bot is set up. */
  | { readonly kind: 'idle' }
  | { readonly kind: 'connecting' }
  | { readonly kind: 'connected'; readonly appId: string }
  /** The user has switched the bot off. */
  | { readonly kind: 'offline'; readonly appId: string }
  /** `reason` is for people. "secret-unavailable": the keyring can't be read or written. */
  | {
      readonly kind: 'error'
      readonly reason: string
      readonly code?: 'secret-unavailable'
      /** A page that says more. */
      readonly helpAddress?: string
    }

/** A login by a code that the user scans, or by a page in the browser. */
export interface ImLogin {
  readonly state: 'waiting' | 'scanned' | 'needs-code' | 'expired' | 'failed'
  /** What the QR code holds. */
  readonly address?: string
  readonly reason?: string
}

/** What a bot writes to its owner unasked. */
export interface ImNotices {
  /** A session is done, has failed or waits for him. */
  readonly sessions: boolean
  /** The app begins to listen, or ends. */
  readonly presence: boolean
}

/** Which of them the bots of a platform can write. */
export const NOTICES_OF: Readonly<Partial<Record<ImChannel, readonly (keyof ImNotices)[]>>> = {
  feishu: ['sessions', 'presence'],
  discord: ['presence'],
}

/** With which emojis a bot marks the messages of its owner. "expressive": they change from message to message. */
export const IM_REACTIONS = ['off', 'status', 'expressive'] as const

/** How a Telegram bot behaves. */
export interface ImBehavior {
  readonly emojiReactions: (typeof IM_REACTIONS)[number]
  /** Its answers quote the message that they answer. */
  readonly replyQuoteDm: boolean
  readonly replyQuoteGroup: boolean
  /** The groups in which it answers its owner also where he doesn't call it. */
  readonly groupActivation: readonly string[]
}

/** A group in which a bot hears what is said. */
export interface ImGroup {
  readonly chatId: string
  readonly name: string
}

/** Where a schedule can tell of its runs beside the desktop. */
export interface RunNewsPlaces {
  readonly feishu: boolean
  readonly wecomGroup: boolean
}

/** A bot as the settings show it. None of its secrets is here. */
export interface ImBot {
  readonly channel: ImChannel
  readonly status: ImConnectorStatus
  readonly name?: string
  /** Who may command agents through it. */
  readonly ownerId?: string
  /** As the platform calls them, if it tells. */
  readonly ownerName?: string
  /** While it has no owner: whoever sends this to the bot in a private chat becomes it. */
  readonly ownerCode?: string
  readonly login?: ImLogin
  /** Only where its platform has them. */
  readonly notices?: ImNotices
  /** As above. */
  readonly behavior?: ImBehavior
  /** What the user should know of how the bot is set up, such as a privacy mode that hides group messages. */
  readonly hint?: 'group-privacy' | 'message-content' | 'used-elsewhere'
}

/** The chat that a session is bound to. */
export interface ImSessionChat {
  readonly channel: ImChannel
  /** The user has taken the session over in the chat; else the chat began it. */
  readonly isTakenOver: boolean
  /** Of a group its name, or an empty text where nobody knows it. */
  readonly group?: string
}

/** With what new chats begin. */
export interface ImDefaultSettings {
  readonly agentKind: AgentKind
  /** Empty as long as no provider offers one. */
  readonly model: string
  readonly providerId: string | null
  readonly effort: string | null
  readonly fastMode: boolean
  readonly permissionMode: PermissionMode
}

export interface ImDefaultSettingsDocument {
  readonly global: ImDefaultSettings
  /** False: nobody has chosen them, so they follow what the user does at the desk. */
  readonly isCustomized: boolean
  /** Only of those that have settings of their own. */
  readonly channels: Partial<Readonly<Record<ImChannel, ImDefaultSettings>>>
}
