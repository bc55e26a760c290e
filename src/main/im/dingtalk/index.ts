/*
 * Keeps a DingTalk robot connected through a socket, hands messages to the shared bot and sends
 * its answers back. A frame is acknowledged, parsed and checked for its robot and for repetition,
 * then queued by conversation until its content is read and the sender's right to an answer is
 * settled. Answers use the webhook of the conversation while it lasts, and the robot API with an
 * access token after that. The credentials, the token and the signal that ends requests are shared
 * state, which each run sets anew before it connects.
 */
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { readBoundedText } from '../../foundation/boundedText'
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import { type Credentials, createBot, type Link } from '../bot'
import { fetchSentFile, sendWholeFile } from '../files'
import { groupOf, groupUserId } from '../groups'
import { receiveParts } from '../messageParts'
import { pictureTypeOf } from '../pictureType'
import { createRecentIds } from '../recentIds'
import { FinalError, keepUp, openSocket, type PlatformSocket, RefusedError } from '../socket'
import type { ChunkedOutput, ImConnector, ImEvents, ImHost, SentFile, StagedFile } from '../types'
import {
  type DingTalkContent,
  type DingTalkEnvelope,
  parseInboundContent,
  parseInboundEnvelope,
  readAnswered,
} from './content'

const API = 'https://api.dingtalk.com'
/**
 * Uploads go to this host, and the webhooks that the parser accepts are on it too.
 */
const OLDER_API = 'https://oapi.dingtalk.com'
const TOPIC = '/v1.0/im/bot/messages/get'
const REQUEST_MS = 30_000
const UPLOAD_MS = 3 * 60_000
const MAX_ANSWER_CHARS = 1_000_000
/**
 * 20971520 bytes, the limit for pictures that are fetched as well as for files that are sent.
 */
const MAX_MEDIA_BYTES = 20 * 1024 * 1024
/**
 * Only these are sent as pictures; everything else goes out as a file.
 */
const PHOTO_TYPES = ['image/png', 'image/jpeg', 'image/gif']
const MAX_TEXT_CHARS = 4000
/** DingTalk ends a connection ten seconds after it has said so. */
const TAKE_OVER_PAUSE_MS = 1000
/** Before an address that is about to end takes an answer into nowhere. */
const WEBHOOK_MARGIN_MS = 60_000
/**
 * A conversation whose webhook is no longer held here can still be answered through the robot API.
 */
const MAX_TARGETS = 1000

/** An answer that says no. */
class DingTalkError extends Error {
  override readonly name = 'DingTalkError'
  /**
   * The HTTP status, which can be 200 when the refusal stands only in the body.
   */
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
  const { network, t, log } = host
  const inOrder = createKeyedQueue()
  const seen = createRecentIds()
  /** By which each conversation is answered at once. */
  const webhooks = new BoundedMap<string, NonNullable<DingTalkEnvelope['webhook']>>(MAX_TARGETS)
  let credentials: Credentials = {}
  // Aborted from the start, so that requests bound to it can't go out before a run has supplied a
  // signal and credentials.
  let lifetime = AbortSignal.abort()
  let access: { readonly token: string; readonly until: number } | undefined

  // Posts JSON or a form and returns the parsed answer. An answer that is no JSON record counts as
  // empty, so callers must check the fields they need.
  async function ask(
    url: string,
    body: object,
    signal = lifetime,
    headers: Readonly<Record<string, string>> = {},
  ): Promise<JsonRecord> {
    // A form gets no content type here, because fetch has to write the boundary between its parts
    // into that header itself.
    const isForm = body instanceof FormData
    const response = await network.fetch(url, {
      ...{ method: 'POST', body: isForm ? body : JSON.stringify(body) },
      headers: { accept: 'application/json', ...(!isForm && { 'content-type': 'application/json' }), ...headers },
      signal: AbortSignal.any([signal, timeLimit(isForm ? UPLOAD_MS : REQUEST_MS)]),
    })
    const answer = parseJsonRecord(await readBoundedText(response, MAX_ANSWER_CHARS)) ?? {}
    // Its older half says no with a good status.
    if (response.ok && !answer.errcode) return answer
    throw new DingTalkError(response.status, `${response.status} ${answer.message ?? answer.errmsg ?? ''}`)
  }

  /** For requests that bring the secret along. */
  async function logIn(place: string, body: object, signal: AbortSignal) {
    try {
      return await ask(API + place, body, signal)
    } catch (error) {
      // Failures without an answer, such as a broken network or a timeout, pass through unchanged
      // and are not mistaken for a refusal.
      if (!(error instanceof DingTalkError)) throw error
      // Only 400 and 401 blame the credentials. Other refusals, such as a 500, become a
      // RefusedError that carries the status and the message.
      if (error.status === 400 || error.status === 401) throw new FinalError(t('im.failure.credentials'))
      throw new RefusedError(error.message)
    }
  }

  // Reuses the token until shortly before its end and logs in again after that, with the
  // credentials of the current run.
  async function accessToken(): Promise<string> {
    if (!access || access.until < Date.now()) {
      const { appKey, appSecret } = credentials
      const given = await logIn('/v1.0/oauth2/accessToken', { appKey, appSecret }, lifetime)
      // Two minutes are taken off so that a token doesn't run out on its way. With 7200 seconds it
      // is used for 7080.
      const until = Date.now() + (Number(given.expireIn) || 7200) * 1000 - 120_000
      access = { token: String(given.accessToken), until }
    }
    return access.token
  }

  const askAsRobot = async (place: string, body: object) =>
    ask(`${API}/v1.0/robot/${place}`, { ...body, robotCode: credentials.appKey }, lifetime, {
      'x-acs-dingtalk-access-token': await accessToken(),
    })

  const bot = createBot(host, events, {
    parse({ appKey = '', appSecret = '' }) {
      if (!appKey || appKey.length > 256 || !appSecret || appSecret.length > 512) {
        throwIpcError('INVALID_PARAMS', t('im.failure.credentials'))
      }
      return { appKey, appSecret }
    },
    botIdOf: ({ appKey = '' }) => appKey,
    // Has a time limit of its own instead of the shared signal, and leaves the shared credentials
    // and token alone. A trial of other credentials therefore neither disturbs a running bot nor
    // ends with its connection.
    async verify({ appKey, appSecret }) {
      await logIn('/v1.0/oauth2/accessToken', { appKey, appSecret }, timeLimit(REQUEST_MS))
    },
    run,
    tell: (userId, text) => output.sendText(userId, text),
  })

  // Sets the shared state before anything is asked. The token is dropped because it may belong to
  // the credentials of an earlier run.
  async function run(given: Credentials, link: Link): Promise<void> {
    credentials = given
    lifetime = link.signal
    access = undefined
    await keepUp({
      ...{ host, signal: link.signal, onPause: link.connecting },
      async connect(noteConnected) {
        // Each round follows one connection and gets its successor, if there is one. When a
        // connection ends without a successor, the loop ends and connect returns to keepUp.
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

  // Asks for an endpoint and a one-time ticket, then opens the socket with both. The promise about
  // leaving belongs to this one connection.
  async function openLine({ appKey, appSecret }: Credentials, signal: AbortSignal): Promise<Line> {
    const subscriptions = [{ type: 'CALLBACK', topic: TOPIC }]
    const about = { clientId: appKey, clientSecret: appSecret, ua: 'marnu/1', subscriptions }
    const { endpoint, ticket } = await logIn('/v1.0/gateway/connections/open', about, signal)
    const url = new URL(String(endpoint))
    // The ticket is added to this address, so any scheme without encryption is refused first.
    if (url.protocol !== 'wss:') throw new RefusedError('the connection has no safe address')
    url.searchParams.set('ticket', String(ticket))
    let leave = () => {}
    // The executor runs at once, so leave already resolves this promise when the first frame can
    // come.
    const leaving = new Promise<'leaving'>((resolve) => {
      leave = () => resolve('leaving')
    })
    const socket = await openSocket(
      host,
      url.href,
      (data, opened) => {
        const frame = parseJsonRecord(String(data))
        const headers = (frame?.headers ?? {}) as Readonly<Record<string, unknown>>
        // The notice only resolves the promise; follow then decides when the socket is closed.
        if (headers.topic === 'disconnect') return leave()
        // It is sent once only, so it is acknowledged before the work on it begins.
        const answer = frame?.type === 'SYSTEM' ? frame.data : '{"response":null}'
        const { messageId } = headers
        opened.send(
          JSON.stringify({
            ...{ code: 200, message: 'OK', headers: { messageId, contentType: 'application/json' }, data: answer },
          }),
        )
        // Not awaited: take puts the work into a queue, and the socket can go on with the next
        // frame.
        if (headers.topic === TOPIC) take(parseInboundEnvelope(parseJsonRecord(String(frame?.data))))
      },
      signal,
    )
    return { socket, leaving }
  }

  /** Until it ends. When DingTalk says so beforehand, the next one takes over first: what comes while there is none is lost. */
  async function follow({ socket, leaving }: Line, openNext: () => Promise<Line>): Promise<Line | undefined> {
    const isLeaving = (await Promise.race([socket.closed, leaving])) === 'leaving'
    // A failure to open the successor is logged and gives undefined, so the old connection is
    // still used until it closes by itself.
    const next = isLeaving
      ? await openNext().catch((error) => void log.info('the next connection comes late', { error: errorText(error) }))
      : undefined
    // The old socket is closed only once the new one is open. For a short time both can deliver,
    // and the check of message ids in take drops what comes twice.
    if (next) socket.close()
    else await socket.closed
    return next
  }

  // Must stay synchronous up to the queue, so that messages enter it in the order in which they
  // came. The id is noted last, after the checks that would drop the message anyway.
  function take(envelope: DingTalkEnvelope | undefined): void {
    if (!envelope || envelope.robotCode !== credentials.appKey || !seen.add(envelope.messageId)) return
    const { isGroup, conversationId, senderId } = envelope
    const userId = isGroup ? groupUserId(conversationId) : senderId
    // Taken before the queue, so that waiting behind earlier messages doesn't change the time of
    // arrival.
    const cameAt = Date.now()
    inOrder(userId, () => handle(userId, envelope, cameAt)).catch((error) => {
      // A message that failed may be taken again if it comes once more.
      seen.forget(envelope.messageId)
      log.warn('a message from DingTalk was lost', { error: errorText(error) })
    })
  }

  async function handle(userId: string, envelope: DingTalkEnvelope, cameAt: number): Promise<void> {
    const { isGroup, senderId, webhook, messageId, conversationId, senderName, chatName } = envelope
    // Stored before anything is answered, because even the replies during admission can go through
    // it. Each new message replaces the address of its conversation.
    if (webhook) webhooks.set(userId, webhook)
    const content = parseInboundContent(envelope)
    const text = content.text.trim()
    // Nothing is fetched yet: a picture is downloaded only when its stage function is called, so
    // messages that lead to nothing cost no download.
    const pictures = content.downloadCodes.map((code, index) => ({
      ...{ name: t('im.turn.picture', { number: index + 1 }), isPicture: true },
      stage: () => download(code, index),
    }))
    // Comes before the check of the sender, so that a group's messages are passed on even when
    // they get no answer.
    if (isGroup) await hear(envelope, content, pictures)
    // In a group nobody but the owner gets an answer: others would only make the bot talk.
    const isMeant = isGroup
      ? envelope.isCalled && bot.owner.isOwner(senderId)
      : await bot.admit(senderId, text, textOf(envelope.raw.senderNick))
    if (!isMeant) return
    const answered = readAnswered(envelope)
    const received = await receiveParts({ files: pictures, unavailable: content.unsupported, answered, isGroup })
    // The chat id is DingTalk's own, while the user id is the address for answers: for a group it
    // is 'group:' and the conversation id, for a single person the sender's id.
    await bot.handOver({
      ...{ ...received, messageId, cameAt, chatId: conversationId, userId, text },
      ...(isGroup && { speaker: { id: senderId, name: senderName } }),
      interactionSource: { senderName, ...(chatName && { chatName }) },
    })
  }

  /** Whoever has said it. DingTalk tells of nothing in a group but what is said to the bot. */
  async function hear(
    { conversationId: chatId, messageId, chatName, senderName: author, senderId: authorId, sentAt }: DingTalkEnvelope,
    { text, unsupported }: DingTalkContent,
    files: readonly SentFile[],
  ): Promise<void> {
    // Names what couldn't be read as well, although only the readable files can be staged.
    const fileNames = [...files, ...unsupported].map(({ name }) => name)
    const about = { chatId, threadId: '', messageId, author, authorId, isBot: false, sentAt, fileNames, files }
    // A failure here is logged and goes no further, so the owner's message is still answered.
    await events
      .onGroupMessage({ ...about, text: text.trim(), ...(chatName && { chatName }) })
      .catch((error) => log.warn('a group is not remembered', { error: errorText(error) }))
  }

  // Trades the code for an address and fetches the picture from there. The type is told from the
  // bytes: image/png loses its first six characters and gives the ending '.png', an unknown type
  // gives none.
  async function download(downloadCode: string, index: number): Promise<StagedFile> {
    const { downloadUrl } = await askAsRobot('messageFiles/download', { downloadCode })
    const buffer = await fetchSentFile(host, textOf(downloadUrl) ?? '', MAX_MEDIA_BYTES, lifetime)
    const mimeType = pictureTypeOf(buffer)
    const ending = mimeType ? `.${mimeType.slice(6)}` : ''
    return host.files.stage({ fileName: `picture-${index + 1}${ending}`, buffer, ...(mimeType && { mimeType }) })
  }

  /** Also long after anybody has written there. */
  async function sendAsRobot(userId: string, msgKey: string, content: object): Promise<void> {
    const message = { msgKey, msgParam: JSON.stringify(content) }
    // Undefined means that the id is a person's, not a group's, and this alone chooses between the
    // two requests.
    const openConversationId = groupOf(userId)
    if (openConversationId === undefined) {
      await askAsRobot('oToMessages/batchSend', { ...message, userIds: [userId] })
    } else await askAsRobot('groupMessages/send', { ...message, openConversationId })
  }

  async function upload(bytes: Buffer, fileName: string, type: 'image' | 'file'): Promise<string> {
    const form = new FormData()
    form.set('type', type)
    form.set('media', new Blob([bytes]), fileName)
    // This older interface takes the token in the address, not in the header that the robot
    // requests use.
    const place = new URLSearchParams({ access_token: await accessToken(), type })
    const mediaId = textOf((await ask(`${OLDER_API}/media/upload?${place}`, form)).media_id)
    // Without an id the message would point at nothing, so the sending fails here.
    if (!mediaId) throw new Error('DingTalk names no file')
    return mediaId
  }

  const output: ChunkedOutput = {
    kind: 'chunked-text',
    maxTextChars: MAX_TEXT_CHARS,
    async sendText(userId, text) {
      // Made up here, since no id is read from DingTalk's answer. It can't be used to find the
      // message there.
      const messageId = crypto.randomUUID()
      const markdown = { title: 'Marnu', text: text.trim() ? text : t('im.turn.empty') }
      const webhook = webhooks.get(userId)
      // With an expiry of 12:10:00 the webhook is used until just before 12:09:00. One without a
      // known expiry has 0 and is never used.
      if (webhook && webhook.expiresAt - WEBHOOK_MARGIN_MS > Date.now()) {
        await ask(webhook.url, { msgtype: 'markdown', markdown })
      } else await sendAsRobot(userId, 'sampleMarkdown', markdown)
      return { messageId }
    },
    sendFile: (userId, absPath, { name: fileName = path.basename(absPath) } = {}) =>
      sendWholeFile({ absPath, maxBytes: MAX_MEDIA_BYTES, log }, async (bytes) => {
        // Decided by the content and not by the name, so a text file called chart.png goes out as
        // a file.
        const isPhoto = PHOTO_TYPES.includes(pictureTypeOf(bytes) ?? '')
        const mediaId = await upload(bytes, fileName, isPhoto ? 'image' : 'file')
        // 'Plan.PDF' gives 'pdf', and a name without an ending gives an empty string.
        const fileType = path.extname(fileName).slice(1).toLowerCase()
        if (isPhoto) await sendAsRobot(userId, 'sampleImageMsg', { photoURL: mediaId })
        else await sendAsRobot(userId, 'sampleFile', { mediaId, fileName, fileType })
        return { messageId: crypto.randomUUID() }
      }),
  }

  return {
    ...bot.common,
    channel: 'dingtalk',
    output,
    describe: bot.describeOwner,
  }
}
