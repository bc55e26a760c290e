import { createHash, randomUUID } from 'node:crypto'
import { clientIdOf } from '../../clientId'
import { readCommand } from '../../core/commands/chatCommands'
import type { InboundMedia, InboundMessage } from '../ilink/messages'
import type { WechatIlinkTransport } from '../ilink/transport'
import type { StoredMessage } from './taskPayload'
import type { WechatPollBatch, WechatTaskStore } from './taskStore'

const MAX_OPEN_TASKS = 50
const MAX_ID_CHARS = 512
/** Far more than the chat takes. One that could not be stored would come again with each poll. */
const MAX_TEXT_CHARS = 500_000
const MAX_QUOTE_CHARS = 50_000
const MAX_FILES = 20
/** The address of a file, with its key. */
const MAX_REFERENCE_CHARS = 10_000

export interface ReceiveDeps {
  readonly store: Pick<WechatTaskStore, 'commitPollBatch' | 'refreshPendingOutboxContext'>
  readonly transport: Pick<WechatIlinkTransport, 'getUpdates'>
  readonly botId: string
  /** Who has logged in. Nobody else is heard. */
  readonly ownerId: string
  /** What is answered when too many messages wait. */
  readonly busyText: string
  readonly now?: () => number
}

/**
 * Waits for messages and stores them, together with the place where the next poll begins: what the app dies with comes
 * again. Files are left for later, so that none holds up what comes next. "superseded" when another login or another poll
 * has taken over meanwhile.
 */
export async function receiveUpdates(
  deps: ReceiveDeps,
  { bindingEpoch, syncCursor }: { readonly bindingEpoch: string; readonly syncCursor: string },
  signal: AbortSignal,
): Promise<'idle' | 'stored' | 'superseded'> {
  const { store, transport, botId, ownerId, now = Date.now } = deps
  const { messages, cursor } = await transport.getUpdates(syncCursor, signal)
  if (!messages.length && cursor === syncCursor) return 'idle'
  const own = new Map(messages.flatMap((message) => (message.peerId === ownerId ? [[idOf(message), message]] : [])))
  const received: Received[] = []
  for (const [platformMessageId, message] of own) {
    const id = clientIdOf({ channel: 'wechat', botContextId: botId, userId: ownerId }, platformMessageId)
    received.push({ id, platformMessageId, message })
  }
  signal.throwIfAborted()
  const receivedAt = now()
  const { committed } = await store.commitPollBatch({
    ...{ bindingEpoch, expectedCursor: syncCursor, nextCursor: cursor, now: receivedAt },
    maxQueuedTasks: MAX_OPEN_TASKS,
    messages: describeBatch(received, deps.busyText, receivedAt),
  })
  const newest = received.at(-1)
  if (committed && newest) {
    const { contextToken } = newest.message
    await store.refreshPendingOutboxContext({ bindingEpoch, peerId: ownerId, contextToken, now: receivedAt })
  }
  return committed ? 'stored' : 'superseded'
}

/** A message without any id comes again with the same token. */
const idOf = ({ stableId, contextToken, text }: InboundMessage): string =>
  stableId.length > MAX_ID_CHARS || !stableId ? `content:${digest([stableId, contextToken, text])}` : stableId

const digest = (parts: readonly string[]): string => createHash('sha256').update(JSON.stringify(parts)).digest('hex')

interface Received {
  readonly id: string
  readonly platformMessageId: string
  readonly message: InboundMessage
}

const describeBatch = (received: readonly Received[], busyText: string, now: number): WechatPollBatch['messages'] =>
  received.map(({ id, platformMessageId, message }) => ({
    ...{ id, platformMessageId, platformSeq: message.seq },
    platformCreatedAt: Math.min(message.createdAt ?? now, now),
    peerId: message.peerId,
    receivedAt: now,
    payloadJson: JSON.stringify(describeMessage(platformMessageId, message, now)),
    contextToken: message.contextToken,
    overloadReply: { outboxId: randomUUID(), clientId: randomUUID(), text: busyText },
  }))

function describeMessage(messageId: string, message: InboundMessage, cameAt: number): StoredMessage {
  const { peerId, media, quote } = message
  const heard = media.flatMap(({ transcript }) => transcript ?? [])
  const text = [message.text, ...heard].filter(Boolean).join('\n').slice(0, MAX_TEXT_CHARS)
  return {
    ...{ messageId, chatId: peerId, userId: peerId, text, cameAt },
    ...(!media.length && readCommand(text, false) && { isOrder: true }),
    media: storable(media),
    quotedMedia: storable(quote?.media ?? []),
    ...(quote && {
      replyTo: {
        ...{ author: '引用消息', isBot: false, attachmentCount: 0 },
        text: (quote.text ?? quote.title ?? '').slice(0, MAX_QUOTE_CHARS),
      },
    }),
  }
}

/** Nobody needs what the service has understood. Without its reference a file is named as one that can't be had. */
const storable = (media: readonly InboundMedia[]): readonly InboundMedia[] =>
  media
    .filter(({ transcript }) => !transcript)
    .slice(0, MAX_FILES)
    .map((one) => (JSON.stringify(one).length <= MAX_REFERENCE_CHARS ? one : { kind: one.kind, encryptedQuery: '' }))
