import { createHash } from 'node:crypto'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import { type Credentials, createBot, type Link } from '../bot'
import { fetchSentFile, sendWholeFile } from '../files'
import { groupOf, groupUserId } from '../groups'
import { receiveParts } from '../messageParts'
import { pictureTypeOf } from '../pictureType'
import { createRecentIds } from '../recentIds'
import { FinalError, keepUp, openSocket, type PlatformSocket, RefusedError } from '../socket'
import type { ChunkedOutput, ImConnector, ImEvents, ImHost, ImInboundMessage, SentFile, StagedFile } from '../types'
import { createBegunReplies } from './begunReplies'
import { decipher, readContent, type WecomContent, type WecomMedia, withoutOwnName } from './content'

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
/** So long the end of the app waits for the last words of answers that have begun. */
const LAST_WORDS_MS = 2000

type Body = Readonly<Record<string, unknown>>

class WecomError extends RefusedError {
  readonly code: unknown
  constructor(cmd: string, { errcode, errmsg }: Body) {
    super(`${cmd}: ${errcode} ${errmsg ?? ''}`)
    this.code = errcode
  }
}

interface Heard {
  readonly personId: string
  readonly messageId: string
  /** By this it can be answered in place. */
  readonly frameId: string
  readonly cameAt: number
}

/** The user's own bot in WeCom, in private chats and groups. Answers go once they are whole. */
export function createWecomConnector(host: ImHost, events: ImEvents): ImConnector {
  const { t, log } = host
  const inOrder = createKeyedQueue()
  const seen = createRecentIds()
  let request: (cmd: string, body?: Body, requestId?: string) => Promise<Body> = () =>
    Promise.reject(new Error('the bot is not connected'))
  const replies = createBegunReplies({ ...host, request: (...given) => request(...given) })
  let isUsedElsewhere = false

  const bot = createBot(host, events, {
    parse({ botId = '', secret = '' }) {
      if (!botId || !secret) throwIpcError('INVALID_PARAMS', t('im.failure.credentials'))
      return { botId, secret }
    },
    botIdOf: ({ botId = '' }) => botId,
    async verify(credentials) {
      const { socket } = await open(credentials, timeLimit(20_000), () => {})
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
    replies.restore()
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
    }).finally(replies.dispose)
  }

  function take(cmd: string, frameId: string, body: Body): void {
    if (cmd === 'aibot_event_callback') {
      const { eventtype } = isRecord(body.event) ? body.event : {}
      if (eventtype === 'disconnected_event') isUsedElsewhere = true
      return
    }
    const personId = isRecord(body.from) ? textOf(body.from.userid)?.trim() : undefined
    const messageId = textOf(body.msgid)
    if (cmd !== 'aibot_msg_callback' || !personId || !messageId) return
    const groupId = body.chattype === 'group' ? textOf(body.chatid) : undefined
    if ((body.chattype !== 'single' && !groupId) || !seen.add(messageId)) return
    const about = { personId, messageId, frameId, cameAt: Date.now() }
    inOrder(groupId ? groupUserId(groupId) : personId, () =>
      groupId ? hearGroup(groupId, about, body) : hearPerson(about, body),
    ).catch((error) => {
      seen.forget(messageId)
      log.warn('a message from WeCom was lost', { error: errorText(error) })
    })
  }

  async function hearPerson(about: Heard, body: Body): Promise<void> {
    const { personId } = about
    const { text } = readContent(body)
    if (await bot.admit(personId, text)) await order({ chatId: personId, userId: personId, text }, about, body)
  }

  /** WeCom tells of nothing but what names the bot. Of others that is kept in mind, and they get no answer. */
  async function hearGroup(chatId: string, about: Heard, body: Body): Promise<void> {
    const { personId, messageId, cameAt: sentAt } = about
    const content = readContent(body)
    const { text } = content
    const files = filesOf(content)
    const said = { chatId, threadId: '', messageId, author: personId, authorId: personId, isBot: false, text, sentAt }
    await events
      .onGroupMessage({ ...said, files, fileNames: files.map(({ name }) => name) })
      .catch((error) => log.warn('what was said in a group is not kept', { error: errorText(error) }))
    if (!bot.owner.isOwner(personId)) return
    const speaker = { id: personId, name: personId }
    await order({ chatId, userId: groupUserId(chatId), text: withoutOwnName(text), speaker }, about, body)
  }

  async function order(
    place: Pick<ImInboundMessage, 'chatId' | 'userId' | 'text' | 'speaker'>,
    { messageId, frameId, cameAt }: Heard,
    body: Body,
  ): Promise<void> {
    replies.noteFrame(messageId, frameId)
    const quote = isRecord(body.quote) ? readContent(body.quote) : undefined
    const received = await receiveParts({
      files: filesOf(readContent(body)),
      isGroup: place.speaker !== undefined,
      answered: quote && { author: '引用消息', isBot: false, text: quote.text, files: filesOf(quote) },
    })
    await bot.handOver({ ...place, ...received, messageId, cameAt })
  }

  const filesOf = ({ files }: WecomContent): readonly SentFile[] =>
    files.map(({ name, isPicture, media }) => ({ name, isPicture, stage: () => stage(media, name) }))

  async function stage(media: WecomMedia['media'], fileName: string): Promise<StagedFile> {
    const bytes = await fetchSentFile(host, textOf(media.url) ?? '', MAX_MEDIA_BYTES)
    const buffer = typeof media.aeskey === 'string' ? decipher(bytes, media.aeskey) : bytes
    const mimeType = pictureTypeOf(buffer)
    return host.files.stage({ fileName, buffer, ...(mimeType && { mimeType }) })
  }

  const output: ChunkedOutput = {
    kind: 'chunked-text',
    maxTextChars: MAX_TEXT_CHARS,
    beginReply: (userId, { replyTo = '' } = {}) => replies.begin(userId, replyTo),
    async sendText(userId, text) {
      const content = text || ' '
      const messageId = await replies.end(userId, content)
      if (messageId) return { messageId }
      await request('aibot_send_msg', { chatid: chatOf(userId), msgtype: 'markdown', markdown: { content } })
      return { messageId: crypto.randomUUID() }
    },
    sendFile: (userId, absPath, { name: filename = path.basename(absPath) } = {}) =>
      sendWholeFile({ absPath, maxBytes: MAX_MEDIA_BYTES, log }, async (bytes) => {
        const isImage = /^image\/(?:png|jpeg)$/.test(pictureTypeOf(bytes) ?? '') && bytes.length <= MAX_IMAGE_BYTES
        const type = isImage ? 'image' : 'file'
        const media_id = await upload(bytes, filename, type)
        await request('aibot_send_msg', { chatid: chatOf(userId), msgtype: type, [type]: { media_id } })
        return { messageId: crypto.randomUUID() }
      }),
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

  /** No message stays for ever that only says that the agent works. */
  const afterLastWords = (end: () => Promise<void>) => async () => {
    await Promise.race([replies.leaveAll(), wait(LAST_WORDS_MS, undefined, { ref: false })])
    await end()
  }

  return {
    ...bot.common,
    dispose: afterLastWords(bot.common.dispose),
    goOffline: afterLastWords(bot.common.goOffline),
    remove: afterLastWords(bot.common.remove),
    channel: 'wecom',
    output,
    describe: () => ({ ...bot.describeOwner(), ...(isUsedElsewhere && { hint: 'used-elsewhere' as const }) }),
  }
}

const chatOf = (userId: string) => groupOf(userId) ?? userId
