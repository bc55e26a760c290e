/*
 * Answers the bot's HTTP requests from memory and lets a test act as the person at the other end.
 * What `say`, `repeat` and `forge` add to `messages` leaves through `getupdates`; what the bot
 * posts to `sendmessage` is decrypted and lands in `shown`. File contents lie encrypted in one map
 * for both directions, and messages carry only the map's key and the AES key. All state belongs to
 * one `createWechatServer` call. Nothing signals a change: whoever waits looks again every 10 ms
 * through `waitFor`.
 */
import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import type { Service } from '../../foundation/network/serviceProxy.testing'

/** What somebody's phone shows of the bot. */
export interface ShownMessage {
  readonly to: string
  readonly clientId: string
  /** Of a file its name, or what kind it is. */
  readonly text: string
  readonly bytes?: Buffer
}

export interface WechatRequest {
  /**
   * Without the `/ilink/bot/` in front, such as `sendmessage`; file transfers keep their whole
   * path, such as `/c2c/upload`.
   */
  readonly path: string
  readonly headers: IncomingMessage['headers']
  readonly body: Record<string, unknown>
}

interface Said {
  readonly from?: string
  readonly files?: readonly {
    readonly name: string
    readonly bytes: Buffer
    readonly kind?: 'image' | 'file' | 'voice'
  }[]
  readonly quote?: string
  /** When it was written. */
  readonly at?: number
}

export interface WechatServer {
  /** Give it to `startServiceProxy` for each of `WECHAT_HOSTS`. */
  readonly service: Service
  /** Somebody writes to the bot. Answers the message's id. */
  say(text: string, said?: Said): string
  /** The last message once more, as a new one with the same id. */
  repeat(): void
  /** Puts a message into the next poll as it is. */
  forge(message: Record<string, unknown>): void
  /** All that has arrived on phones, in order. */
  readonly shown: readonly ShownMessage[]
  /** Waits until a phone shows it. */
  shows(pattern: RegExp): Promise<ShownMessage>
  /** What the phone does with the QR code; with "confirmed" the bot has a new login, and the old one ends. */
  scan(status: string, fields?: Record<string, unknown>): void
  /** What the next request to a path gets instead of its answer, such as "sendmessage". */
  answerNext(path: string, status: number, body: unknown): void
  /** Takes requests and never answers. */
  freeze(isFrozen: boolean): void
  /** Ends all connections. */
  cut(): void
  /** The login holds no more. */
  endLogin(): void
  /**
   * Recorded as soon as the body is read, so requests that are refused or never answered are here
   * too.
   */
  readonly requests: readonly WechatRequest[]
}

export const WECHAT_HOSTS = ['ilinkai.weixin.qq.com', 'novac2c.cdn.weixin.qq.com'] as const
/** Holds from the start, without a scan. */
export const WECHAT_LOGIN = {
  botToken: 'bot-token-0',
  ilinkBotId: 'bot@im.bot',
  userId: 'owner@im.wechat',
  baseUrl: 'https://ilinkai.weixin.qq.com/',
}

const POLL_MS = 1500
/** More digits than a number holds exactly. */
const FIRST_ID = 7_421_190_000_000_000_001n

interface SentFile {
  readonly media: { readonly encrypt_query_param: string; readonly aes_key: string }
  readonly file_name?: string
}

interface SentItem {
  readonly text_item?: { readonly text: string }
  readonly image_item?: SentFile
  readonly video_item?: SentFile
  readonly file_item?: SentFile
}

/** As much of WeChat's service for bots as the app asks of it, with the phone of its owner. */
export function createWechatServer(): WechatServer {
  const messages: Record<string, unknown>[] = []
  const shown: ShownMessage[] = []
  const requests: WechatRequest[] = []
  const files = new Map<string, Buffer>()
  // From the token of each message said to the person who wrote it. An answer must bring a token
  // that belongs to its addressee.
  const contexts = new Map<string, string>()
  const nextAnswers: { readonly path: string; readonly status: number; readonly body: unknown }[] = []
  const open = new Set<ServerResponse>()
  let token: string | null = WECHAT_LOGIN.botToken
  let logins = 0
  let isFrozen = false
  let qrStatus: Record<string, unknown> = { status: 'wait' }

  function add(message: Record<string, unknown>): void {
    // `seq` comes last so that a repeated or forged message gets its own place in the order
    // instead of the copied one. Nothing is ever taken out, which lets a poll's cursor be a plain
    // index.
    messages.push({ ...message, seq: messages.length + 1 })
  }

  // Looks at least once, even with a limit of 0, and answers undefined when time is up. `find`
  // must answer undefined for "not yet": null or false would count as found.
  async function waitFor<T>(find: () => T | undefined, limitMs: number): Promise<T | undefined> {
    for (const end = Date.now() + limitMs; ; await wait(10)) {
      const found = find()
      if (found !== undefined || Date.now() > end) return found
    }
  }

  async function poll(body: Record<string, unknown>) {
    // The cursor is `c` and the number of messages already handed out; a first poll without one
    // starts at 0. With five messages, `c3` gets the last two and `c5` as the next cursor. A poll
    // that finds nothing gets its own cursor back, and one that comes with an old cursor gets the
    // same messages again.
    const cursor = Number(String(body.get_updates_buf || 'c0').slice(1))
    const found = await waitFor(() => (messages.length > cursor ? messages.slice(cursor) : undefined), POLL_MS)
    return {
      ret: 0,
      msgs: found ?? [],
      get_updates_buf: `c${cursor + (found?.length ?? 0)}`,
      longpolling_timeout_ms: POLL_MS,
    }
  }

  function receive({ msg }: Record<string, unknown>) {
    const sent = msg as {
      readonly to_user_id: string
      readonly client_id: string
      readonly context_token: string
      readonly item_list: readonly SentItem[]
    }
    // Checked before anything is shown, so a refused message leaves no trace in `shown`.
    if (contexts.get(sent.context_token) !== sent.to_user_id) return { ret: -2, errmsg: 'invalid context' }
    // Each item becomes an entry of its own: a text and two files sent together give three entries
    // with the same `clientId`.
    for (const item of sent.item_list) {
      const to = { to: sent.to_user_id, clientId: sent.client_id }
      const file = item.file_item ?? item.image_item ?? item.video_item
      if (file) shown.push({ ...to, text: file.file_name ?? 'picture', bytes: decrypt(file.media) })
      else shown.push({ ...to, text: item.text_item?.text ?? '' })
    }
    return { ret: 0 }
  }

  /** As the phone does it: with the key that stands in the message. */
  function decrypt(media: SentFile['media']): Buffer {
    // The bot's key is base64 of hex text, so it takes two steps: 44 characters become 32 hex
    // digits, and these the 16 bytes of the key. `say` writes its keys differently, as base64 of
    // the bytes themselves.
    const key = Buffer.from(Buffer.from(media.aes_key, 'base64').toString('latin1'), 'hex')
    const decipher = createDecipheriv('aes-128-ecb', key, null)
    return Buffer.concat([decipher.update(files.get(media.encrypt_query_param) ?? Buffer.alloc(0)), decipher.final()])
  }

  async function readStatus() {
    const before = qrStatus
    // `scan` puts a new object into `qrStatus`, so comparing identity notices even the same status
    // set twice. A confirmed login is answered at once, anything else after a change or when the
    // poll's time is up.
    await waitFor(() => (qrStatus === before && before.status !== 'confirmed' ? undefined : true), POLL_MS)
    return qrStatus
  }

  const answers: Record<string, (body: Record<string, unknown>) => unknown> = {
    get_bot_qrcode: () => ({ ret: 0, qrcode: 'qr-1', qrcode_img_content: 'https://liteapp.weixin.qq.com/q/qr-1' }),
    get_qrcode_status: readStatus,
    getupdates: poll,
    sendmessage: receive,
    getuploadurl: ({ filekey }) => ({ ret: 0, upload_param: `upload-${filekey}` }),
    'msg/notifystart': () => ({ ret: 0 }),
    'msg/notifystop': () => ({ ret: 0 }),
  }

  async function service(request: IncomingMessage, response: ServerResponse): Promise<void> {
    open.add(response)
    response.on('close', () => open.delete(response))
    const { pathname, searchParams } = new URL(request.url ?? '', 'https://ilinkai.weixin.qq.com')
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    const bytes = Buffer.concat(chunks)
    const path = pathname.replace('/ilink/bot/', '')
    const isFile = path.startsWith('/c2c/')
    // Uploaded files are encrypted bytes, not JSON, and must not be parsed.
    const body = isFile || !bytes.length ? {} : JSON.parse(bytes.toString())
    requests.push({ path, headers: request.headers, body })
    // The response stays in `open` without an end until the client leaves or `cut` destroys it;
    // unfreezing does not answer it later.
    if (isFrozen) return
    // Comes before the login check, so a prepared answer also reaches a bot whose login has ended.
    // `splice` takes it out, so it serves one request; several for the same path go in the order
    // they were given.
    const other = nextAnswers.findIndex((answer) => answer.path === path)
    const [instead] = other < 0 ? [] : nextAnswers.splice(other, 1)
    if (instead) return send(response, instead.status, instead.body)
    const file = String(searchParams.get('encrypted_query_param'))
    if (path === '/c2c/download') return void response.writeHead(files.has(file) ? 200 : 404).end(files.get(file))
    if (path === '/c2c/upload') {
      // The bot gets this key back in the header and names it in `encrypt_query_param`, where
      // `decrypt` looks it up: `filekey=ab` is stored as `file-ab`.
      files.set(`file-${searchParams.get('filekey')}`, bytes)
      return void response.writeHead(200, { 'x-encrypted-param': `file-${searchParams.get('filekey')}` }).end()
    }
    // The underscore matters: both QR requests begin with `get_` and work without a login, while
    // `getupdates` and `getuploadurl` need the token.
    const isLogin = path.startsWith('get_')
    if (!isLogin && request.headers.authorization !== `Bearer ${token}`) {
      // The refusal stands in the body; the HTTP status remains 200.
      return send(response, 200, { ret: -14, errcode: -14, errmsg: 'session timeout' })
    }
    const answer = answers[path]
    send(response, answer ? 200 : 404, (await answer?.(body)) ?? {})
  }

  function send(response: ServerResponse, status: number, body: unknown): void {
    // Ids are strings until here because a number would round them: doubles of this size lie 1024
    // apart. Taking the quotes away puts all digits on the wire as a JSON number. Quotes inside a
    // text are escaped, so a text that looks like an id field is left alone.
    const text = JSON.stringify(body).replace(/"message_id":"(\d+)"/g, '"message_id":$1')
    response.writeHead(status, { 'content-type': 'application/json' }).end(text)
  }

  return {
    service,
    shown,
    requests,
    say(text, { from = WECHAT_LOGIN.userId, files: given = [], quote, at = Date.now() } = {}) {
      // Counts everything in `messages`, repeated and forged ones included: after one `say` and
      // one `repeat`, the next id ends in 3, not 2.
      const id = String(FIRST_ID + BigInt(messages.length))
      const context = `context-${id}`
      contexts.set(context, from)
      const items = given.map(({ name, bytes, kind = 'file' }) => {
        const key = randomBytes(16)
        const cipher = createCipheriv('aes-128-ecb', key, null)
        // Stored by name alone, so files said to one server need different names.
        files.set(`in-${name}`, Buffer.concat([cipher.update(bytes), cipher.final()]))
        const media = { encrypt_query_param: `in-${name}`, aes_key: key.toString('base64'), encrypt_type: 1 }
        const md5 = createHash('md5').update(bytes).digest('hex')
        if (kind === 'voice') return { type: 3, voice_item: { media } }
        return kind === 'image'
          ? { type: 2, image_item: { media, aeskey: key.toString('hex') } }
          : { type: 4, file_item: { media, file_name: name, len: String(bytes.length), md5 } }
      })
      add({
        message_id: id,
        from_user_id: from,
        to_user_id: WECHAT_LOGIN.ilinkBotId,
        create_time_ms: at,
        message_type: 1,
        context_token: context,
        item_list: [
          {
            type: 1,
            text_item: { text },
            ...(quote && { ref_msg: { message_item: { type: 1, text_item: { text: quote } } } }),
          },
          ...items,
        ],
      })
      return id
    },
    repeat: () => add({ ...messages.at(-1) }),
    forge: add,
    async shows(pattern) {
      // Also finds what was shown before the call, and the earliest match wins. After a minute it
      // rejects with all texts shown so far.
      const found = await waitFor(() => shown.find(({ text }) => pattern.test(text)), 60_000)
      if (!found) throw new Error(`no phone shows ${pattern}: ${JSON.stringify(shown.map(({ text }) => text))}`)
      return found
    },
    scan(status, fields) {
      qrStatus = { ret: 0, status, ...fields }
      if (status === 'confirmed') {
        // From here on requests with the former token are refused; the first scan gives
        // `bot-token-1`.
        token = `bot-token-${++logins}`
        const { ilinkBotId, userId, baseUrl } = WECHAT_LOGIN
        const login = { bot_token: token, ilink_bot_id: ilinkBotId, ilink_user_id: userId, baseurl: baseUrl }
        qrStatus = { ...qrStatus, ...login }
      }
    },
    answerNext: (path, status, body) => void nextAnswers.push({ path, status, body }),
    freeze(frozen) {
      isFrozen = frozen
    },
    cut() {
      for (const response of open) response.destroy()
    },
    endLogin() {
      token = null
    },
  }
}
