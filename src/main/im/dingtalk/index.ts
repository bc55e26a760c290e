import { setTimeout as wait } from 'node:timers/promises'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { readBoundedBytes, readBoundedText } from '../../foundation/boundedText'
import { errorText } from '../../foundation/errorCode'
import { type Credentials, createBot, type Link } from '../bot'
import { pictureTypeOf } from '../pictureType'
import { createRecentIds } from '../recentIds'
import { FinalError, keepUp, openSocket, type PlatformSocket, RefusedError } from '../socket'
import type { ChunkedOutput, ImConnector, ImEvents, ImHost, StagedFile } from '../types'
import { type DingTalkEnvelope, parseInboundContent, parseInboundEnvelope } from './content'

const API = 'https://api.dingtalk.com'
const TOPIC = '/v1.0/im/bot/messages/get'
const REQUEST_MS = 30_000
const MAX_ANSWER_CHARS = 1_000_000
const MAX_IMAGE_BYTES = 20 * 1024 * 1024
const MAX_TEXT_CHARS = 4000
/** DingTalk ends a connection ten seconds after it has said so. */
const TAKE_OVER_PAUSE_MS = 1000
/** Before an address that is about to end takes an answer into nowhere. */
const WEBHOOK_MARGIN_MS = 60_000

interface Target {
  readonly webhook: DingTalkEnvelope['webhook']
  readonly staffId: string
}

/** An answer that says no. */
class DingTalkError extends Error {
  override readonly name = 'DingTalkError'
  readonly status: number
  constructor(status: number, message: string) {
    super(message)
    this.status = status
  }
}

interface Line {
  readonly socket: PlatformSocket
  /** DingTalk has said that it ends this one soon. */
  readonly leaving: Promise<'leaving'>
}

/** A robot of the user's own in DingTalk, which speaks in texts. */
export function createDingTalkConnector(host: ImHost, events: ImEvents): ImConnector {
  const { network, files, t, log } = host
  const inOrder = createKeyedQueue()
  const seen = createRecentIds()
  const targets = new Map<string, Target>()
  let credentials: Credentials = {}
  let lifetime = AbortSignal.abort()
  let access: { readonly token: string; readonly until: number } | undefined

  async function ask(url: string, body: object, headers: Readonly<Record<string, string>> = {}) {
    const response = await network.fetch(url, {
      ...{ method: 'POST', body: JSON.stringify(body) },
      headers: { 'content-type': 'application/json', accept: 'application/json', ...headers },
      signal: AbortSignal.any([lifetime, AbortSignal.timeout(REQUEST_MS)]),
    })
    const answer = parseJsonRecord(await readBoundedText(response, MAX_ANSWER_CHARS)) ?? {}
    // Its older half says no with a good status.
    if (response.ok && !answer.errcode) return answer
    throw new DingTalkError(response.status, `${response.status} ${answer.message ?? answer.errmsg ?? ''}`)
  }

  /** For requests that bring the secret along. */
  async function logIn(path: string, body: object) {
    try {
      return await ask(API + path, body)
    } catch (error) {
      if (!(error instanceof DingTalkError)) throw error
      if (error.status === 400 || error.status === 401) throw new FinalError(t('im.failure.credentials'))
      throw new RefusedError(error.message)
    }
  }

  async function accessHeader() {
    if (!access || access.until < Date.now()) {
      const { appKey, appSecret } = credentials
      const { accessToken, expireIn } = await logIn('/v1.0/oauth2/accessToken', { appKey, appSecret })
      access = { token: String(accessToken), until: Date.now() + (Number(expireIn) || 7200) * 1000 - 120_000 }
    }
    return { 'x-acs-dingtalk-access-token': access.token }
  }

  const bot = createBot(host, events, {
    parse({ appKey = '', appSecret = '' }) {
      if (!appKey || appKey.length > 256 || !appSecret || appSecret.length > 512) {
        throwIpcError('INVALID_PARAMS', t('im.failure.credentials'))
      }
      return { appKey, appSecret }
    },
    botIdOf: ({ appKey = '' }) => appKey,
    async verify({ appKey, appSecret }) {
      const before = lifetime
      lifetime = new AbortController().signal
      try {
        await logIn('/v1.0/oauth2/accessToken', { appKey, appSecret })
      } finally {
        lifetime = before
      }
    },
    run,
    tell: (userId, text) => output.sendText(userId, text),
  })

  async function run(given: Credentials, link: Link): Promise<void> {
    credentials = given
    lifetime = link.signal
    access = undefined
    await keepUp({
      ...{ host, signal: link.signal, onPause: link.connecting },
      async connect(noteConnected) {
        for (let line: Line | undefined = await openLine(given, link.signal); line; ) {
          noteConnected()
          link.connected()
          line = await follow(line, async () => {
            await wait(TAKE_OVER_PAUSE_MS, undefined, { signal: link.signal })
            return openLine(given, link.signal)
          })
        }
      },
    })
  }

  async function openLine({ appKey, appSecret }: Credentials, signal: AbortSignal): Promise<Line> {
    const { endpoint, ticket } = await logIn('/v1.0/gateway/connections/open', {
      ...{ clientId: appKey, clientSecret: appSecret, ua: 'marnu/1' },
      subscriptions: [{ type: 'CALLBACK', topic: TOPIC }],
    })
    const url = new URL(String(endpoint))
    if (url.protocol !== 'wss:') throw new RefusedError('the connection has no safe address')
    url.searchParams.set('ticket', String(ticket))
    let leave = () => {}
    const leaving = new Promise<'leaving'>((resolve) => {
      leave = () => resolve('leaving')
    })
    const socket = await openSocket(
      host,
      url.href,
      (data) => {
        const frame = parseJsonRecord(String(data))
        const headers = (frame?.headers ?? {}) as Readonly<Record<string, unknown>>
        if (headers.topic === 'disconnect') return leave()
        // It is sent once only, so it is acknowledged before the work on it begins.
        const answer = frame?.type === 'SYSTEM' ? frame.data : '{"response":null}'
        const { messageId } = headers
        socket.send(
          JSON.stringify({
            ...{ code: 200, message: 'OK', headers: { messageId, contentType: 'application/json' }, data: answer },
          }),
        )
        if (headers.topic === TOPIC) take(parseInboundEnvelope(parseJsonRecord(String(frame?.data))))
      },
      signal,
    )
    return { socket, leaving }
  }

  /** Until it ends. When DingTalk says so beforehand, the next one takes over first: what comes while there is none is lost. */
  async function follow({ socket, leaving }: Line, openNext: () => Promise<Line>): Promise<Line | undefined> {
    const isLeaving = (await Promise.race([socket.closed, leaving])) === 'leaving'
    const next = isLeaving
      ? await openNext().catch((error) => void log.info('the next connection comes late', { error: errorText(error) }))
      : undefined
    if (next) socket.close()
    else await socket.closed
    return next
  }

  function take(envelope: DingTalkEnvelope | undefined): void {
    if (!envelope || envelope.robotCode !== credentials.appKey || !seen.add(envelope.messageId)) return
    // In groups others read and write: there it is of no use yet.
    if (envelope.isGroup) return
    const cameAt = Date.now()
    inOrder(envelope.senderId, () => handle(envelope, cameAt)).catch((error) => {
      seen.forget(envelope.messageId)
      log.warn('a message from DingTalk was lost', { error: errorText(error) })
    })
  }

  async function handle(envelope: DingTalkEnvelope, cameAt: number): Promise<void> {
    const { senderId, webhook, messageId, conversationId, senderName } = envelope
    targets.set(senderId, { webhook, staffId: senderId })
    const { text, downloadCodes, unsupported } = parseInboundContent(envelope)
    if (!(await bot.admit(senderId, text))) return
    const attachments: StagedFile[] = []
    const missing = [...unsupported]
    for (const [index, downloadCode] of downloadCodes.entries()) {
      try {
        attachments.push(await download(downloadCode, index))
      } catch (error) {
        missing.push({ name: `图片 ${index + 1}`, reason: errorText(error) })
      }
    }
    await bot.handOver({
      ...{ messageId, cameAt, chatId: conversationId, userId: senderId, text: text.trim(), attachments },
      ...(missing.length && { unavailable: missing }),
      interactionSource: { senderName },
    })
  }

  async function download(downloadCode: string, index: number): Promise<StagedFile> {
    const body = { downloadCode, robotCode: credentials.appKey }
    const { downloadUrl } = await ask(`${API}/v1.0/robot/messageFiles/download`, body, await accessHeader())
    const url = textOf(downloadUrl) ?? ''
    if (!/^https:/.test(url)) throw new Error('it has no safe address')
    const response = await network.fetch(url, { signal: AbortSignal.any([lifetime, AbortSignal.timeout(REQUEST_MS)]) })
    if (!response.ok) throw new Error(`DingTalk answers ${response.status}`)
    const buffer = await readBoundedBytes(response, MAX_IMAGE_BYTES, () => new Error('it is too large'))
    const mimeType = pictureTypeOf(buffer)
    const ending = mimeType ? `.${mimeType.slice(6)}` : ''
    return files.stage({ fileName: `picture-${index + 1}${ending}`, buffer, ...(mimeType && { mimeType }) })
  }

  const output: ChunkedOutput = {
    kind: 'chunked-text',
    maxTextChars: MAX_TEXT_CHARS,
    async sendText(userId, text) {
      const messageId = crypto.randomUUID()
      const markdown = { title: 'Marnu', text: text || '（空回复）' }
      const { webhook } = targets.get(userId) ?? {}
      if (webhook && webhook.expiresAt - WEBHOOK_MARGIN_MS > Date.now()) {
        await ask(webhook.url, { msgtype: 'markdown', markdown })
      } else {
        const body = { robotCode: credentials.appKey, userIds: [userId], msgKey: 'sampleMarkdown' }
        await ask(
          `${API}/v1.0/robot/oToMessages/batchSend`,
          { ...body, msgParam: JSON.stringify(markdown) },
          await accessHeader(),
        )
      }
      return { messageId }
    },
    // How a robot sends a file is not known here.
    sendFile: async () => ({ ok: false, reason: 'SEND_FAIL' }),
  }

  return {
    ...bot.common,
    get botContextId() {
      return bot.common.botContextId
    },
    channel: 'dingtalk',
    output,
    describe: bot.describeOwner,
  }
}
