import { createHash, randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { Logger } from '../../../foundation/types'
import { WechatIlinkError } from '../ilink/ilinkError'
import { downloadWechatMedia } from '../ilink/media'
import type { InboundMedia, InboundMessage } from '../ilink/messages'
import type { WechatIlinkTransport } from '../ilink/transport'
import type { WechatTaskAttachment, WechatTaskPayload } from './taskPayload'
import type { WechatPollBatch, WechatTaskStore } from './taskStore'

const MAX_OPEN_TASKS = 50
const MAX_ID_CHARS = 512
/** Far more than the chat takes. One that could not be stored would come again with each poll. */
const MAX_TEXT_CHARS = 500_000
const MAX_QUOTE_CHARS = 50_000
const DOWNLOAD_WAITS_MS = [500, 2000]

/** A file that waits until its message stands in a session. */
export interface StagedFile {
  readonly absPath: string
  /** By its first bytes. */
  readonly mimeType: string
  discard(): Promise<unknown>
}

export interface ReceiveDeps {
  readonly store: Pick<WechatTaskStore, 'commitPollBatch' | 'refreshPendingOutboxContext'>
  readonly transport: Pick<WechatIlinkTransport, 'getUpdates'>
  readonly fetch: typeof globalThis.fetch
  /** Who has logged in. Nobody else is heard. */
  readonly ownerId: string
  readonly stage: (file: { readonly fileName: string; readonly bytes: Uint8Array }) => Promise<StagedFile>
  readonly findSession: () => Promise<{ readonly sessionId: string; readonly conversationEpoch: number }>
  /** What is answered when too many messages wait. */
  readonly busyText: string
  /** Makes a sound file of a voice message that the service has not understood. */
  readonly decodeVoice?: (clip: Uint8Array) => Promise<Uint8Array>
  readonly log: Pick<Logger, 'warn'>
  readonly now?: () => number
}

/**
 * Waits for messages and stores them, together with the place where the next poll begins: what the app dies with comes
 * again. False when another login or another poll has taken over meanwhile.
 */
export async function receiveUpdates(
  deps: ReceiveDeps,
  { bindingEpoch, syncCursor }: { readonly bindingEpoch: string; readonly syncCursor: string },
  signal: AbortSignal,
): Promise<boolean> {
  const { store, transport, ownerId, now = Date.now } = deps
  const { messages, cursor } = await transport.getUpdates(syncCursor, signal)
  const own = new Map(messages.flatMap((message) => (message.peerId === ownerId ? [[idOf(message), message]] : [])))
  const session = own.size ? await deps.findSession() : { sessionId: '', conversationEpoch: 0 }
  const received: Received[] = []
  for (const [platformMessageId, message] of own) {
    const id = taskIdOf(bindingEpoch, platformMessageId)
    received.push({ id, platformMessageId, message, files: await takeFiles(deps, message.media, signal) })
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
    ...describeBatch(received, session, deps.busyText, receivedAt),
  })
  // Whatever else ends this leaves its files to be swept: they could belong to a message that is stored.
  const unused = received.filter(({ id }) => !acceptedTaskIds.includes(id)).flatMap(({ files }) => files.staged)
  await Promise.allSettled(unused.map(({ file }) => file.discard()))
  const newest = received.at(-1)
  if (committed && newest) {
    const { contextToken } = newest.message
    await store.refreshPendingOutboxContext({ bindingEpoch, peerId: ownerId, contextToken, now: receivedAt })
  }
  return committed
}

/** The service may have forgotten what it has sent, after another login for instance. The session knows by this. */
const taskIdOf = (bindingEpoch: string, platformMessageId: string): string =>
  `wechat-${digest([bindingEpoch, platformMessageId]).slice(0, 32)}`

/** A message without any id comes again with the same token. */
const idOf = ({ stableId, contextToken, text }: InboundMessage): string =>
  stableId.length > MAX_ID_CHARS || !stableId ? `content:${digest([stableId, contextToken, text])}` : stableId

const digest = (parts: readonly string[]): string => createHash('sha256').update(JSON.stringify(parts)).digest('hex')

interface Received {
  readonly id: string
  readonly platformMessageId: string
  readonly message: InboundMessage
  readonly files: TakenFiles
}

interface TakenFiles {
  readonly staged: readonly { readonly file: StagedFile; readonly fileName: string; readonly bytes: number }[]
  readonly unsupported: readonly string[]
}

function describeBatch(
  received: readonly Received[],
  session: { readonly sessionId: string; readonly conversationEpoch: number },
  busyText: string,
  now: number,
): Pick<WechatPollBatch, 'messages' | 'fileAttachments' | 'mediaRefs' | 'mediaBlobs'> {
  return {
    messages: received.map(({ id, platformMessageId, message, files }) => ({
      id,
      platformMessageId,
      platformSeq: message.seq,
      platformCreatedAt: Math.min(message.createdAt ?? now, now),
      peerId: message.peerId,
      receivedAt: now,
      ...session,
      payloadJson: JSON.stringify(describeMessage(message, files)),
      contextToken: message.contextToken,
      overloadReply: { outboxId: randomUUID(), clientId: randomUUID(), text: busyText },
    })),
    fileAttachments: received.flatMap(({ id, files }) =>
      files.staged.map(({ file: { absPath, mimeType }, fileName, bytes }) => ({
        ...{ id: randomUUID(), taskId: id, sessionId: session.sessionId, createdAt: now },
        ...{ absPath, originalName: fileName, mimeType, bytes },
      })),
    ),
    mediaRefs: [],
    mediaBlobs: [],
  }
}

function describeMessage({ text, media, quote }: InboundMessage, files: TakenFiles): WechatTaskPayload {
  const heard = media.flatMap(({ transcript }) => transcript ?? [])
  const quoted = quote?.text ?? quote?.title
  return {
    text: [text, ...heard].filter(Boolean).join('\n').slice(0, MAX_TEXT_CHARS),
    ...(quoted && { replyContext: quoted.slice(0, MAX_QUOTE_CHARS) }),
    attachments: files.staged.map(({ file: { absPath, mimeType }, fileName }): WechatTaskAttachment => {
      const kind = mimeType.startsWith('image/') ? 'image' : 'file'
      return { kind, storage: 'file', absPath, originalName: fileName, mimeType }
    }),
    unsupportedMedia: files.unsupported,
  }
}

const LABELS = { image: '图片', video: '视频', file: '文件', voice: '语音' } as const
const NAMES = { image: 'picture', video: 'video.mp4', file: 'file', voice: 'voice.wav' } as const

/** A file that can't be had is named to the agent, and its message arrives all the same. */
async function takeFiles(deps: ReceiveDeps, media: readonly InboundMedia[], signal: AbortSignal): Promise<TakenFiles> {
  const staged: TakenFiles['staged'][number][] = []
  const unsupported: string[] = []
  for (const one of media.filter(({ transcript }) => !transcript)) {
    const label = LABELS[one.kind] + (one.fileName ? ` ${one.fileName.slice(0, 200)}` : '')
    if (one.kind === 'voice' && !deps.decodeVoice) {
      unsupported.push(`${label}（没有可用的文字识别结果）`)
      continue
    }
    try {
      const loaded = await download(deps.fetch, one, signal)
      const bytes = one.kind === 'voice' && deps.decodeVoice ? await deps.decodeVoice(loaded) : loaded
      const fileName = (one.fileName ?? NAMES[one.kind]).slice(0, 1024)
      staged.push({ file: await deps.stage({ fileName, bytes }), fileName, bytes: bytes.length })
    } catch (error) {
      signal.throwIfAborted()
      deps.log.warn('a file that came with a WeChat message was not taken', { kind: one.kind, error })
      unsupported.push(`${label}（下载失败）`)
    }
  }
  return { staged, unsupported }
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
