import type { ImBehavior, ImBot, ImChannel, ImConnectorStatus, ImGroup, ImLogin } from '@marnu/maker-shared/im'
import type { Network } from '../foundation/network'
import type { HostText, Logger } from '../foundation/types'
import type { ToolServer } from '../tools/framework'

/** A secret that can't be read is not one that is missing: a bot without an owner would take the next best one. */
export type SecretReading =
  { readonly kind: 'value'; readonly value: string } | { readonly kind: 'missing' } | { readonly kind: 'error' }

export interface ImSecrets {
  read(key: string): SecretReading
  /** False when it is not stored. */
  write(key: string, value: string): boolean
  /** False when it may still be there. */
  remove(key: string): boolean
}

export interface ImAttachment {
  readonly kind: 'image' | 'file'
  readonly absPath: string
  readonly mimeType: string
  readonly name: string
  /** Of a picture, as messages name it. */
  readonly url?: string
}

export interface StagedFile extends ImAttachment {
  /** For a file that no message came to hold. */
  discard(): Promise<void>
}

/** What each connector gets of the host. Nothing here outlives the stay of a data owner. */
export interface ImHost {
  /** Those of this connector alone. */
  readonly secrets: ImSecrets
  readonly network: Pick<Network, 'fetch' | 'dispatcherFor'>
  /** Files that came with messages. They belong to the message and go with its session. */
  readonly files: {
    stage(file: {
      readonly fileName: string
      readonly buffer: Uint8Array
      readonly mimeType?: string
    }): Promise<StagedFile>
  }
  /** A small state of the connector that is no secret, such as the place in a stream of updates. Written at once. */
  readonly notes: { read(): string | null; write(text: string): void }
  /** What the user has chosen, where the platform leaves a choice. */
  readonly behavior: () => ImBehavior
  /** The network is back, or the computer has woken up. */
  onWake(listener: () => void): () => void
  readonly t: HostText
  readonly log: Logger
}

/** Something that came with a message. It is fetched only for an agent that gets it. */
export interface SentFile {
  readonly name: string
  readonly isPicture?: boolean
  readonly stage: () => Promise<StagedFile>
}

export interface ImSpeaker {
  readonly id: string
  readonly name: string
}

/** One message of the bot's owner. */
export interface ImInboundMessage {
  /** The platform's id, as the connector encodes it. The same message that comes again has the same one. */
  readonly messageId: string
  /** When the bot heard of it, if that lies back: it can mean nothing that came later. */
  readonly cameAt?: number
  readonly chatId: string
  /** The conversation within the bot: the owner's id in a private chat, the id of a lane in a group. */
  readonly userId: string
  /** A thread with a conversation of its own. */
  readonly scopeKey?: string
  readonly text: string
  /** The owner has passed on what somebody else had written: the words inform, and order nothing. */
  readonly isForwarded?: boolean
  readonly attachments: readonly ImAttachment[]
  /** What came with the message and could not be had, each with its reason. */
  readonly unavailable?: readonly { readonly name: string; readonly reason: string }[]
  /** The platform forbids to keep it. */
  readonly protectedContent?: boolean
  /** Only in groups, where others read and write. */
  readonly speaker?: ImSpeaker
  readonly interactionSource?: {
    readonly chatName?: string
    readonly threadName?: string
    readonly senderName?: string
    readonly messageUrl?: string
  }
  /** The message that this one answers. */
  readonly replyTo?: {
    readonly messageId?: string
    readonly author: string
    readonly isBot: boolean
    readonly text: string
    readonly attachmentCount: number
  }
  /** What was said in the group since the agent has last heard of it, ready for the agent to read. */
  readonly groupContext?: { readonly text: string; readonly messageCount: number }
}

export interface InteractiveCardButton {
  readonly id: string
  readonly label: string
  readonly type?: 'primary' | 'default' | 'danger'
  readonly payload?: Readonly<Record<string, unknown>>
}

/** A message with buttons, whatever the platform makes of it. */
export interface InteractiveCard {
  readonly title?: string
  /** Markdown. */
  readonly body?: string
  readonly buttons: readonly InteractiveCardButton[]
}

/** The owner has pressed a button. Presses of others never get here. */
export interface ImCardAction {
  readonly channelName: ImChannel
  /** The conversation, as in `ImInboundMessage.userId`. */
  readonly senderId: string
  readonly chatId: string
  readonly messageId: string
  /** The platform's id of this one press, by which one that comes again is known. */
  readonly pressId?: string
  readonly buttonId: string
  readonly payload: Readonly<Record<string, unknown>>
  readonly scopeKey?: string
}

export interface SendPlace {
  /** The thread, as in `ImInboundMessage.scopeKey`. */
  readonly threadTs?: string | undefined
  /** The message that is answered, where the platform can show that. */
  readonly replyTo?: string | undefined
}

/** An answer that grows. */
export interface StreamingTextHandle {
  readonly messageId: string
  replace(text: string): void
  /** Waits for what is on its way, then writes the last text. Rejects when the platform may not have it. */
  finalize(text: string): Promise<void>
  /** Without a last text: what shows stays. */
  close(): void
  /** Takes the message back, where nothing is left in its place. */
  remove?(): Promise<void>
}

export type FileSendResult =
  | { readonly ok: true; readonly messageId: string }
  | { readonly ok: false; readonly reason: 'NOT_FOUND' | 'EMPTY' | 'TOO_LARGE' | 'UPLOAD_FAIL' | 'SEND_FAIL' }

/** How a turn ended for the chat. */
export type TerminalKind = 'done' | 'aborted' | 'error'

/** What a platform gets at once that can't show an answer as it grows. */
export interface ImFinal {
  readonly userId: string
  readonly threadTs?: string | undefined
  readonly replyTo?: string | undefined
  readonly text: string
  readonly terminal: TerminalKind
  readonly files: readonly { readonly absPath: string; readonly name: string }[]
  readonly errorCode?: string | undefined
}

/** Texts and files: every platform has them. */
interface Output {
  /** The most characters of Markdown that fit into one message, with all that the platform makes of them. */
  readonly maxTextChars: number
  /** Tables of Markdown would stand there as they are written. */
  readonly hasNoTables?: boolean
  sendText(userId: string, text: string, place?: SendPlace): Promise<{ readonly messageId: string }>
  /** Never rejects. Pictures go as pictures. */
  sendFile(userId: string, absPath: string, place?: SendPlace & { readonly name?: string }): Promise<FileSendResult>
}

/** Answers grow in one message that is changed, and questions have buttons. */
export interface RichOutput extends Output {
  readonly kind: 'rich-card'
  /** Where a card holds more than a message. */
  readonly maxCardChars?: number
  /** Several pictures as one message. Answers how many of them it has seen to; the others go one by one. */
  sendAlbum?(
    userId: string,
    files: readonly { readonly absPath: string; readonly name: string }[],
    place?: SendPlace,
  ): Promise<number>
  sendMarkdownText(userId: string, markdown: string, place?: SendPlace): Promise<{ readonly messageId: string }>
  startStreamingText(userId: string, text: string, place?: SendPlace): Promise<StreamingTextHandle>
  sendInteractiveCard(userId: string, card: InteractiveCard, place?: SendPlace): Promise<{ readonly messageId: string }>
  updateInteractiveCard(messageId: string, card: InteractiveCard): Promise<void>
  /** Writes another text into a message that was sent before, also before the last start of the app. */
  patchMarkdownCard(messageId: string, markdown: string): Promise<void>
}

/** Answers go once they are whole. */
export interface ChunkedOutput extends Output {
  readonly kind: 'chunked-text'
  /** A turn has begun for this conversation. */
  beginReply?(userId: string, place?: SendPlace): void
  /** For platforms whose messages are kept before they leave: resolves when this one has got there. */
  whenSent?(messageId: string): Promise<void>
  /** For platforms that keep an outbox of their own: from here on the answer is theirs. Else the parts are sent one by one. */
  commitFinal?(final: ImFinal): Promise<void>
}

/** Something that was said in a group, whoever said it. */
export interface GroupMessage {
  readonly chatId: string
  readonly threadId: string
  readonly messageId: string
  readonly chatName?: string
  readonly author: string
  /** The platform's id of a person. */
  readonly authorId?: string
  readonly isBot: boolean
  readonly text: string
  readonly fileNames?: readonly string[]
  readonly files?: readonly SentFile[]
  readonly sentAt: number
  /** The bot itself has said it. */
  readonly isOwn?: boolean
}

/** What a platform itself knows of its groups. Nothing of it is kept here. */
export interface GroupArchive {
  /** Those in which the bot is. */
  list(): Promise<readonly ImGroup[]>
  nameOf(chatId: string): Promise<string | undefined>
  /** What was said there, the newest first, as far back as somebody reads on. Fails where the bot may not know it. */
  read(chatId: string, threadId: string): AsyncIterable<GroupMessage>
}

/** What a connector tells the core. */
export interface ImEvents {
  /** Resolves once the message would survive a crash; only then the platform may hear that it was received. */
  onMessage(message: ImInboundMessage): Promise<void>
  onCardAction(action: ImCardAction): Promise<void>
  /** Kept for a while, so that an agent that is called there knows what it is about. */
  onGroupMessage(message: GroupMessage): Promise<void>
  /** Its status, its owner or its login is another one. */
  onChange(): void
}

/** A bot on one platform. It takes messages and presses of its owner alone. */
export interface ImConnector {
  readonly channel: ImChannel
  /** Names the account of the bot; empty while there is none. */
  botContextId(): string
  readonly output: RichOutput | ChunkedOutput
  getStatus(): ImConnectorStatus
  describe(): {
    readonly name?: string
    readonly ownerId?: string
    readonly ownerName?: string
    readonly ownerCode?: string
    readonly login?: ImLogin
    readonly hint?: ImBot['hint']
  }
  /** Connects with the stored credentials. Never rejects: the status tells. */
  init(): Promise<void>
  dispose(): Promise<void>
  /** Rejects with an `IpcError` that says what the user can do. What was there before stays in force then. */
  setUp(credentials: Readonly<Record<string, string>>): Promise<void>
  goOnline(): Promise<void>
  goOffline(): Promise<void>
  remove(): Promise<void>
  forgetOwner(): Promise<void>
  readonly login?: {
    begin(): Promise<void>
    answer(code: string): Promise<void>
    cancel(): Promise<void>
  }
  /** Where the platform tells a bot what was said before. Else `ImEvents.onGroupMessage` hears it. */
  readonly groupArchive?: GroupArchive
  /** A session has the message, and its answer comes later. Else all was said once `onMessage` has resolved. */
  expectAnswer?(messageId: string): void
  /** Marks a message of the owner. Answers what was set, or null. */
  reactToMessage?(messageId: string, emoji: string): Promise<string | null>
  removeMessageReaction?(messageId: string, reaction: string): Promise<void>
  /** What agents get in sessions that a chat follows. `findAsker`: who waits for what the agent works on. */
  createTools?(findAsker: () => string | undefined): Promise<readonly ToolServer[]>
  /** The thread that begins with a message, where control and taken-over sessions get threads of their own. */
  threadKeyForMessage?(messageId: string): string
}

export type CreateConnector = (host: ImHost, events: ImEvents) => ImConnector
