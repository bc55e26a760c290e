import { createHash, randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { errorText } from '../../../foundation/errorCode'
import type { Logger } from '../../../foundation/types'
import { sniffMediaMime } from '../../../media'
import { clientIdOf } from '../../clientId'
import type { ImHost, ImInboundMessage, StagedFile } from '../../types'
import { WechatIlinkError } from '../ilink/ilinkError'
import { downloadWechatMedia } from '../ilink/media'
import type { InboundMedia, InboundMessage } from '../ilink/messages'
import type { WechatIlinkTransport } from '../ilink/transport'
import type { WechatPollBatch, WechatTaskStore } from './taskStore'

const MAX_OPEN_TASKS = 50
const MAX_ID_CHARS = 512
/** Far more than the chat takes. One that could not be stored would come again with each poll. */
const MAX_TEXT_CHARS = 500_000
const MAX_QUOTE_CHARS = 50_000
const DOWNLOAD_WAITS_MS = [500, 2000]

export interface ReceiveDeps {
  readonly store: Pick<WechatTaskStore, 'commitPollBatch' | 'refreshPendingOutboxContext'>
  readonly transport: Pick<WechatIlinkTransport, 'getUpdates'>
  readonly fetch: typeof globalThis.fetch
  readonly botId: string
  /** Who has logged in. Nobody else is heard. */
  readonly ownerId: string
  readonly files: ImHost['files']
  /** What is answered when too many messages wait. */
  readonly busyText: string
  /** Makes a sound file of a voice message that the service has not understood. */
  readonly decodeVoice: (clip: Uint8Array) => Promise<Uint8Array>
  readonly log: Pick<Logger, 'warn'>
  readonly now?: () => number
}

/**
 * Waits for messages and stores them, together with the place where the next poll begins: what the app dies with comes
 * again. "superseded" when another login or another poll has taken over meanwhile.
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
    const files = await takeFiles(deps, message.media, signal)
    const quoted = await takeFiles(deps, message.quote?.media ?? [], signal)
    received.push({ id, platformMessageId, message, files, quoted })
  }
  signal.throwIfAborted()
  const receivedAt = now()
  const { committed, acceptedTaskIds } = await store.commitPollBatch({
    ...{
      bindingEpoch,
      expectedCursor: syncCursor,
      nextCursor: cursor,
      now: receivedAt,
      maxQueuedTasks: MAX_OPEN_TASKS,
    },
    ...describeBatch(received, deps.busyText, receivedAt),
  })
  // Whatever else ends this leaves its files to be swept: they could belong to a message that is stored.
  const unused = received.filter(({ id }) => !acceptedTaskIds.includes(id)).flatMap(stagedOf)
  await Promise.allSettled(unused.map(({ file }) => file.discard()))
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
  readonly files: TakenFiles
  /** Of the message that it answers: a picture is mostly meant by a reply to it. */
  readonly quoted: TakenFiles
}

const stagedOf = ({ files, quoted }: Received) => [...files.staged, ...quoted.staged]

interface TakenFiles {
  readonly staged: readonly { readonly file: StagedFile; readonly bytes: number }[]
  readonly unavailable: NonNullable<ImInboundMessage['unavailable']>
}

function describeBatch(
  received: readonly Received[],
  busyText: string,
  now: number,
): Pick<WechatPollBatch, 'messages' | 'fileAttachments'> {
  return {
    messages: received.map((one) => ({
      id: one.id,
      platformMessageId: one.platformMessageId,
      platformSeq: one.message.seq,
      platformCreatedAt: Math.min(one.message.createdAt ?? now, now),
      peerId: one.message.peerId,
      receivedAt: now,
      payloadJson: JSON.stringify(describeMessage(one)),
      contextToken: one.message.contextToken,
      overloadReply: { outboxId: randomUUID(), clientId: randomUUID(), text: busyText },
    })),
    fileAttachments: received.flatMap((one) =>
      stagedOf(one).flatMap(({ file: { absPath, name: originalName, mimeType, url }, bytes }) =>
        // Pictures are kept once for all who show them, and go by themselves.
        url ? [] : [{ id: randomUUID(), taskId: one.id, absPath, originalName, mimeType, bytes, createdAt: now }],
      ),
    ),
  }
}

function describeMessage(received: Received): ImInboundMessage {
  const { platformMessageId: messageId, message, files, quoted } = received
  const { peerId, text, media, quote } = message
  const heard = media.flatMap(({ transcript }) => transcript ?? [])
  const unavailable = [...files.unavailable, ...quoted.unavailable]
  return {
    ...{ messageId, chatId: peerId, userId: peerId },
    text: [text, ...heard].filter(Boolean).join('\n').slice(0, MAX_TEXT_CHARS),
    attachments: stagedOf(received).map(({ file: { kind, absPath, name, mimeType, url } }) => ({
      ...{ kind, absPath, name, mimeType },
      ...(url && { url }),
    })),
    ...(unavailable.length && { unavailable }),
    ...(quote && {
      replyTo: {
        ...{ author: '引用消息', isBot: false, attachmentCount: quoted.staged.length },
        text: (quote.text ?? quote.title ?? '').slice(0, MAX_QUOTE_CHARS),
      },
    }),
  }
}

const LABELS = { image: '图片', video: '视频', file: '文件', voice: '语音' } as const
const NAMES = { image: 'picture', video: 'video.mp4', file: 'file', voice: 'voice.wav' } as const

/** A file that can't be had is named to the agent, and its message arrives all the same. */
async function takeFiles(deps: ReceiveDeps, media: readonly InboundMedia[], signal: AbortSignal): Promise<TakenFiles> {
  const staged: TakenFiles['staged'][number][] = []
  const unavailable: TakenFiles['unavailable'][number][] = []
  for (const one of media.filter(({ transcript }) => !transcript)) {
    try {
      const loaded = await download(deps.fetch, one, signal)
      const buffer = one.kind === 'voice' ? await deps.decodeVoice(loaded) : loaded
      const fileName = (one.fileName ?? NAMES[one.kind]).slice(0, 1024)
      const mimeType = sniffMediaMime(buffer)
      const file = await deps.files.stage({ fileName, buffer, ...(mimeType && { mimeType }) })
      staged.push({ file, bytes: buffer.length })
    } catch (error) {
      signal.throwIfAborted()
      deps.log.warn('a file that came with a WeChat message was not taken', {
        kind: one.kind,
        error: errorText(error),
      })
      unavailable.push({ name: one.fileName?.slice(0, 200) ?? LABELS[one.kind], reason: '下载失败' })
    }
  }
  return { staged, unavailable }
}

async function download(fetch: typeof globalThis.fetch, media: InboundMedia, signal: AbortSignal): Promise<Buffer> {
  for (const waitMs of DOWNLOAD_WAITS_MS) {
    try {
      return await downloadWechatMedia(media, fetch, signal)
    } catch (error) {
      if (signal.aborted || (error instanceof WechatIlinkError && !error.retryable)) throw error
    }
    await wait(waitMs, undefined, { signal })
  }
  return downloadWechatMedia(media, fetch, signal)
}
