import { createDecipheriv, createHash } from 'node:crypto'
import path from 'node:path'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../../foundation/errorCode'
import { type Credentials, createBot, type Link } from '../bot'
import { fetchSentFile, readOutgoing, stageFiles } from '../files'
import { pictureTypeOf } from '../pictureType'
import { createRecentIds } from '../recentIds'
import { FinalError, keepUp, openSocket, type PlatformSocket, RefusedError } from '../socket'
import type { ChunkedOutput, ImConnector, ImEvents, ImHost, ImInboundMessage, StagedFile } from '../types'

const ADDRESS = 'wss://openws.work.weixin.qq.com'
const ANSWER_MS = 15_000
const MAX_REFUSALS = 5
const PING_MS = 30_000
const MAX_TEXT_CHARS = 6000
const MAX_MEDIA_BYTES = 50 * 1024 * 1024
const MAX_IMAGE_BYTES = 10 * 1024 * 1024
const PIECE_BYTES = 512 * 1024
/** There are too many requests: it says nothing about the one who asks. */
const BUSY_CODES: ReadonlySet<unknown> = new Set([-1, 45009, 45033])
/** A stream can be changed for six minutes. */
const STREAM_SAFE_TIMEOUT_MS = 5 * 60_000

type Body = Readonly<Record<string, unknown>>

interface BegunReply {
  readonly frameId: string
  readonly streamId: string
  readonly startedAt: number
  /** False when WeCom doesn't take it. */
  readonly opened: Promise<boolean>
  readonly timer: NodeJS.Timeout
}

class WecomError extends RefusedError {
  readonly code: unknown
  constructor(cmd: string, { errcode, errmsg }: Body) {
    super(`${cmd}: ${errcode} ${errmsg ?? ''}`)
    this.code = errcode
  }
}

/** The user's own bot in WeCom. Answers go once they are whole. */
export function createWecomConnector(host: ImHost, events: ImEvents): ImConnector {
  const { t, log } = host
  const inOrder = createKeyedQueue()
  const seen = createRecentIds()
  /** The newest message of each person that can still be answered in place. */
  const frames = new Map<string, string>()
  const begun = new Map<string, BegunReply>()
  let request: (cmd: string, body?: Body, requestId?: string) => Promise<Body> = () =>
    Promise.reject(new Error('the bot is not connected'))
  let isUsedElsewhere = false

  const bot = createBot(host, events, {
    parse({ botId = '', secret = '' }) {
      if (!botId || !secret) throwIpcError('INVALID_PARAMS', t('im.failure.credentials'))
      return { botId, secret }
    },
    botIdOf: ({ botId = '' }) => botId,
    async verify(credentials) {
      const { socket } = await open(credentials, AbortSignal.timeout(20_000), () => {})
      socket.close()
    },
    run,
    tell: (userId, text) => output.sendText(userId, text),
  })

  /** Opens the line and logs in. Answers come by the id of their question, all else goes to `onEvent`. */
  async function open(
    { botId, secret }: Credentials,
    signal: AbortSignal,
    onEvent: (cmd: string, requestId: string, body: Body) => void,
  ) {
    const waiting = new Map<string, (answer: Body) => void>()
    let socket: PlatformSocket | undefined
    const ask = (cmd: string, body?: Body, requestId: string = crypto.randomUUID()) =>
      new Promise<Body>((resolve, reject) => {
        const timer = setTimeout(() => {
          waiting.delete(requestId)
          // It may have done it all the same.
          reject(Object.assign(new Error(`WeCom did not answer ${cmd} in time`), { name: 'TimeoutError' }))
        }, ANSWER_MS)
        waiting.set(requestId, (answer) => {
          clearTimeout(timer)
          if (answer.errcode) reject(new WecomError(cmd, answer))
          else resolve(isRecord(answer.body) ? answer.body : {})
        })
        socket?.send(JSON.stringify({ cmd, headers: { req_id: requestId }, ...(body && { body }) }))
      })
    socket = await openSocket(
      host,
      ADDRESS,
      (data) => {
        const frame = parseJsonRecord(String(data)) ?? {}
        const requestId = String(isRecord(frame.headers) ? frame.headers.req_id : '')
        if (typeof frame.cmd === 'string') return onEvent(frame.cmd, requestId, isRecord(frame.body) ? frame.body : {})
        waiting.get(requestId)?.(frame)
        waiting.delete(requestId)
      },
      signal,
    )
    try {
      await ask('aibot_subscribe', { bot_id: botId, secret })
    } catch (error) {
      socket.close()
      const isLoginRefused = error instanceof WecomError && !BUSY_CODES.has(error.code)
      throw isLoginRefused ? new FinalError(t('im.failure.credentials')) : error
    }
    return { socket, ask }
  }

  async function run(credentials: Credentials, link: Link): Promise<void> {
    isUsedElsewhere = false
    let refusals = 0
    await keepUp({
      ...{ host, signal: link.signal, onPause: link.connecting },
      async connect(noteConnected) {
        const { socket, ask } = await open(credentials, link.signal, take).catch((error) => {
          // It worked before, and no code tells for sure that it never will again.
          throw error instanceof FinalError && ++refusals < MAX_REFUSALS ? new RefusedError(error.message) : error
        })
        refusals = 0
        request = ask
        noteConnected()
        link.connected()
        const ping = setInterval(() => ask('ping').catch(() => socket.close()), PING_MS).unref()
        await socket.closed.finally(() => clearInterval(ping))
        // Two computers would throw each other out for ever.
        if (isUsedElsewhere) throw new FinalError(t('im.failure.takenOver'))
      },
    }).finally(() => {
      for (const userId of [...begun.keys()]) takeReply(userId)
    })
  }

  function take(cmd: string, frameId: string, body: Body): void {
    if (cmd === 'aibot_event_callback') {
      const { eventtype } = isRecord(body.event) ? body.event : {}
      if (eventtype === 'disconnected_event') isUsedElsewhere = true
      return
    }
    const userId = isRecord(body.from) ? textOf(body.from.userid)?.trim() : undefined
    const messageId = textOf(body.msgid)
    // In groups others read and write: there it is of no use yet.
    if (cmd !== 'aibot_msg_callback' || !userId || !messageId || body.chattype !== 'single' || !seen.add(messageId))
      return
    frames.set(userId, frameId)
    const cameAt = Date.now()
    inOrder(userId, () => handle({ userId, messageId, cameAt }, body)).catch((error) => {
      seen.forget(messageId)
      log.warn('a message from WeCom was lost', { error: errorText(error) })
    })
  }

  async function handle(
    about: Required<Pick<ImInboundMessage, 'userId' | 'messageId' | 'cameAt'>>,
    body: Body,
  ): Promise<void> {
    const { userId } = about
    const parts = partsOf(body)
    const text = parts.flatMap((part) => ('text' in part ? [part.text] : [])).join('\n')
    if (!(await bot.admit(userId, text))) return
    const { attachments, missing } = await stageFiles(
      parts.flatMap((part) =>
        'media' in part ? [{ name: part.name, stage: () => download(part.media, part.name) }] : [],
      ),
    )
    const replyTo = quoteContext(body)
    await bot.handOver({
      ...{ ...about, chatId: userId, text, attachments },
      ...(missing.length && { unavailable: missing }),
      ...(replyTo && { replyTo }),
    })
  }

  /** Media come enciphered, with a key of their own. */
  async function download(media: Body, fileName: string): Promise<StagedFile> {
    const bytes = await fetchSentFile(host, textOf(media.url) ?? '', MAX_MEDIA_BYTES)
    const buffer = typeof media.aeskey === 'string' ? decipher(bytes, media.aeskey) : bytes
    const mimeType = pictureTypeOf(buffer)
    return host.files.stage({ fileName, buffer, ...(mimeType && { mimeType }) })
  }

  const goesAlone = (error: unknown): false => {
    log.info('the answer goes as a message of its own', { error: errorText(error) })
    return false
  }

  function takeReply(userId: string): BegunReply | undefined {
    const reply = begun.get(userId)
    begun.delete(userId)
    clearTimeout(reply?.timer)
    return reply
  }

  const endReply = async ({ opened, streamId, frameId }: BegunReply, text: string): Promise<boolean> =>
    (await opened) && request('aibot_respond_msg', stream(streamId, text, true), frameId).then(() => true, goesAlone)

  /** Its answer comes too late for it, so it says that and is no empty message for ever. */
  function leaveReply(userId: string): void {
    const reply = takeReply(userId)
    if (reply) void endReply(reply, t('im.turn.takesLonger'))
  }

  const output: ChunkedOutput = {
    kind: 'chunked-text',
    maxTextChars: MAX_TEXT_CHARS,
    beginReply(userId) {
      const frameId = frames.get(userId)
      if (frameId === undefined) return
      frames.delete(userId)
      leaveReply(userId)
      const streamId = crypto.randomUUID()
      const opened = request('aibot_respond_msg', stream(streamId, ' ', false), frameId).then(() => true, goesAlone)
      const timer = setTimeout(() => leaveReply(userId), STREAM_SAFE_TIMEOUT_MS).unref()
      begun.set(userId, { frameId, streamId, startedAt: Date.now(), opened, timer })
    },
    async sendText(userId, text) {
      const reply = takeReply(userId)
      if (reply && Date.now() - reply.startedAt < STREAM_SAFE_TIMEOUT_MS && (await endReply(reply, text || ' '))) {
        return { messageId: reply.streamId }
      }
      await request('aibot_send_msg', { chatid: userId, msgtype: 'markdown', markdown: { content: text || ' ' } })
      return { messageId: crypto.randomUUID() }
    },
    async sendFile(userId, absPath, { name: filename = path.basename(absPath) } = {}) {
      const file = await readOutgoing(absPath, MAX_MEDIA_BYTES)
      if (!file.ok) return file
      try {
        const { bytes } = file
        const isImage = /^image\/(?:png|jpeg)$/.test(pictureTypeOf(bytes) ?? '') && bytes.length <= MAX_IMAGE_BYTES
        const type = isImage ? 'image' : 'file'
        const media_id = await upload(bytes, filename, type)
        await request('aibot_send_msg', { chatid: userId, msgtype: type, [type]: { media_id } })
        return { ok: true, messageId: crypto.randomUUID() }
      } catch (error) {
        log.warn('a file was not sent', { error: errorText(error) })
        return { ok: false, reason: 'UPLOAD_FAIL' }
      }
    },
  }

  async function upload(bytes: Buffer, filename: string, type: 'image' | 'file'): Promise<unknown> {
    const total_chunks = Math.ceil(bytes.length / PIECE_BYTES)
    const md5 = createHash('md5').update(bytes).digest('hex')
    const about = { type, filename, total_size: bytes.length, total_chunks, md5 }
    const { upload_id } = await request('aibot_upload_media_init', about)
    for (let chunk_index = 0; chunk_index < total_chunks; chunk_index++) {
      const piece = bytes.subarray(chunk_index * PIECE_BYTES, (chunk_index + 1) * PIECE_BYTES)
      await request('aibot_upload_media_chunk', { upload_id, chunk_index, base64_data: piece.toString('base64') })
    }
    return (await request('aibot_upload_media_finish', { upload_id })).media_id
  }

  return {
    ...bot.common,
    get botContextId() {
      return bot.common.botContextId
    },
    channel: 'wecom',
    output,
    describe: () => ({ ...bot.describeOwner(), ...(isUsedElsewhere && { hint: 'used-elsewhere' as const }) }),
  }
}

const stream = (id: string, content: string, finish: boolean) => ({
  msgtype: 'stream',
  stream: { id, finish, content },
})

type Part = { readonly text: string } | { readonly media: Body; readonly name: string }

function partsOf(body: Body): readonly Part[] {
  const items = body.msgtype === 'mixed' && isRecord(body.mixed) ? body.mixed.msg_item : [body]
  return (Array.isArray(items) ? items : []).filter(isRecord).flatMap((item, place): Part[] => {
    const content = item[String(item.msgtype)]
    if (!isRecord(content)) return []
    if (item.msgtype === 'text' || item.msgtype === 'voice') return [{ text: textOf(content.content) ?? '' }]
    const ending = item.msgtype === 'image' ? '.jpg' : item.msgtype === 'video' ? '.mp4' : ''
    return [{ media: content, name: textOf(content.filename) ?? `${item.msgtype}-${place + 1}${ending}` }]
  })
}

function quoteContext({ quote }: Body): ImInboundMessage['replyTo'] {
  if (!isRecord(quote)) return undefined
  const parts = partsOf({ ...quote, msgtype: quote.msgtype ?? (quote.mixed ? 'mixed' : 'text') })
  const text = parts.flatMap((part) => ('text' in part ? [part.text] : [])).join('\n')
  const hasFiles = parts.some((part) => 'media' in part) || isRecord(quote.image) || isRecord(quote.file)
  const without = hasFiles ? '[引用包含附件，本轮未提供文件内容]' : '[引用正文不可用]'
  return { author: '引用消息', isBot: false, text: text || without, attachmentCount: 0 }
}

/** AES with a padding of up to 32 bytes, which Node doesn't know. */
export function decipher(bytes: Buffer, aeskey: string): Buffer {
  const key = Buffer.from(aeskey, 'base64')
  const cipher = createDecipheriv('aes-256-cbc', key, key.subarray(0, 16)).setAutoPadding(false)
  const plain = Buffer.concat([cipher.update(bytes), cipher.final()])
  const padding = plain.at(-1) ?? 0
  return padding >= 1 && padding <= 32 ? plain.subarray(0, -padding) : plain
}
