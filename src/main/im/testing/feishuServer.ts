/*
 * Plays Feishu's HTTP interface, its registration of new bots and its event socket for one bot.
 * HTTP calls are recorded and answered by path, and what the bot sends or edits is kept in
 * `shown`. Messages and button presses of people go out as events over the latest socket, and the
 * bot's reply to each is filed under the event's id in `answers`. What is said in the group also
 * enters `history`, which the bot can read page by page. The maps and lists are handed out as they
 * are, so a test can fill them or look into them while the bot runs.
 */
import type { IncomingMessage } from 'node:http'
import type { WebSocket } from 'ws'
import type { Service, SocketService } from '../../foundation/network/serviceProxy.testing'
import { readFrame, writeFrame } from '../feishu/frames'
import { readBody, type StandIn } from './standIn'

interface ShownMessage {
  readonly id: string
  /**
   * Changed in place by a PATCH, so a message that a test holds shows the new text and buttons.
   */
  text: string
  buttons: readonly { readonly text: { readonly content: string }; readonly value: object }[]
  /** The message that it answers, and whether that opens a thread. */
  readonly answers: string | undefined
  readonly isInThread: boolean
  /** The person or group to whom it goes, where it answers nothing. */
  readonly to: string | undefined
}

const TEAM = 'oc_team'
const MAX_PAGE = 50

interface SaidInGroup {
  /** It calls the bot. */
  readonly isCall?: boolean
  /** The message from which its thread hangs. */
  readonly root?: string
  /** Takes the place of what is usual. */
  readonly message?: { readonly [name: string]: unknown }
}

/** Stands for Feishu, as one bot and its people see it. */
export function feishuServer() {
  const shown: ShownMessage[] = []
  const requests: string[] = []
  /** What the bot said to each event, by its id. */
  const answers = new Map<string, { readonly code: number; readonly data?: string }>()
  const files = new Map<string, Buffer>()
  /** What the registration of a new bot answers, one after another. */
  const registration: Record<string, unknown>[] = []
  /** What else the history of the chats holds, the oldest first. */
  const history: Record<string, unknown>[] = []
  const people = new Set<string>()
  /** What the app may not read. */
  const forbidden = new Set<'history' | 'members'>()
  let socket: WebSocket | undefined
  let next = 1

  const api: Service = async (request, response) => {
    // Latin-1 gives each byte its own character, so an upload survives as a string and the bytes
    // can be restored to be read as UTF-8.
    const body = (await readBody(request)).toString('latin1')
    const url = new URL(request.url ?? '', 'https://open.feishu.cn')
    requests.push(`${request.method} ${request.url} ${Buffer.from(body, 'latin1')}`)
    // A file is found by the last part of the path alone, before the token is looked at.
    const file = files.get(url.pathname.split('/').at(-1) ?? '')
    if (file) return void response.writeHead(200).end(file)
    const answer = answerTo(request, url.pathname, body, url.searchParams)
    // Any code other than 0 becomes HTTP 400, so the answers below need to set just the code.
    response.writeHead(answer.code ? 400 : 200, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
  }

  function answerTo(
    { method, headers }: IncomingMessage,
    path: string,
    body: string,
    query: URLSearchParams,
  ): Readonly<Record<string, unknown>> {
    // An upload is not JSON and gives an empty object, as its branch does not look into the body.
    const given = headers['content-type']?.includes('json') ? JSON.parse(Buffer.from(body, 'latin1').toString()) : {}
    if (path.endsWith('/tenant_access_token/internal')) {
      return given.app_secret === 'good'
        ? { code: 0, tenant_access_token: 't-1', expire: 7200 }
        : { code: 10014, msg: 'app secret invalid' }
    }
    if (path === '/callback/ws/endpoint') {
      if (given.AppSecret !== 'good') return { code: 514, msg: 'auth failed' }
      const URL = 'wss://msg-frontier.feishu.cn/ws/v2?device_id=d1&service_id=33554678'
      return { code: 0, data: { URL, ClientConfig: { PingInterval: 120 } } }
    }
    // The two calls above get by without a token, because the bot needs them to log in and to find
    // the socket. Everything below requires the token that the login hands out.
    if (headers.authorization !== 'Bearer t-1') return { code: 99991663, msg: 'token invalid' }
    if (path.endsWith('/bot/v3/info')) return { code: 0, bot: { app_name: 'helper', open_id: 'ou_bot' } }
    // Such a path also names a message, so without this early answer a reaction would be taken for
    // a reply to it.
    if (path.includes('/reactions')) return { code: 0, data: { reaction_id: 'r1' } }
    if (path.endsWith('/im/v1/images') || path.endsWith('/im/v1/files')) {
      const key = `key${next++}`
      return { code: 0, data: { image_key: key, file_key: key } }
    }
    const [, id] = /\/messages\/(om_\w+)/.exec(path) ?? []
    // Has to come before the branch for `/chats/`, which a member list's path contains as well and
    // which would answer with the chat's name.
    if (method === 'GET' && path.endsWith('/members')) {
      if (forbidden.has('members')) return { code: 99991672, msg: 'Access denied' }
      const items = [...people].map((person) => ({ member_id: person, name: nameOf(person) }))
      return { code: 0, data: { items, has_more: false } }
    }
    if (path.includes('/contact/v3/users/'))
      return { code: 0, data: { user: { name: nameOf(path.split('/').at(-1) ?? '') } } }
    if (path.endsWith('/im/v1/chats')) return { code: 0, data: { items: [{ chat_id: TEAM, name: 'The team' }] } }
    if (method === 'GET' && path.includes('/chats/')) return { code: 0, data: { name: 'The team' } }
    if (method === 'GET' && id) {
      const known = shown.find((message) => message.id === id)
      // Of cards only the words come back.
      const content = JSON.stringify({ title: null, elements: [[{ tag: 'text', text: known?.text }]] })
      const items = known && [{ msg_type: 'interactive', body: { content }, sender: { sender_type: 'app' } }]
      // The bot's own messages are looked up first, then the history. An unknown id gives an empty
      // list, not an error.
      return { code: 0, data: { items: items ?? history.filter(({ message_id }) => message_id === id) } }
    }
    if (method === 'GET') return forbidden.has('history') ? { code: 230027, msg: 'no permission' } : pageOf(query)
    // `content` is a JSON string within the JSON body.
    const content = JSON.parse(given.content)
    const buttons = (content.elements ?? []).flatMap(({ actions }: { actions?: object[] }) => actions ?? [])
    // Plain texts, pictures and files each have a field of their own; for a card, all its words
    // are collected.
    const text = content.text ?? content.image_key ?? content.file_key ?? textOf(content)
    if (method === 'PATCH') {
      const message = shown.find((one) => one.id === id)
      if (!message) return { code: 230001, msg: 'no such message' }
      Object.assign(message, { text, buttons })
      return { code: 0, data: {} }
    }
    // A reply has the id of the answered message in its path, a new message has `receive_id` in
    // its body, so one of `answers` and `to` is usually undefined.
    const [answers, isInThread, to] = [id, given.reply_in_thread === true, given.receive_id]
    const message = { id: `om_${next++}`, text, buttons, answers, isInThread, to }
    shown.push(message)
    return { code: 0, data: { message_id: message.id, chat_id: 'oc_1' } }
  }

  /** The newest first. Of a thread the chat holds only the first message. */
  function pageOf(query: URLSearchParams) {
    const [type, place, from] = [query.get('container_id_type'), query.get('container_id'), query.get('page_token')]
    const isThere = ({ chat_id, thread_id, root_id }: Readonly<Record<string, unknown>>) =>
      type === 'thread' ? thread_id === place : (chat_id ?? place) === place && !(thread_id && root_id)
    const items = history.filter(isThere).toReversed()
    // The page token is the index at which to go on, and a missing one counts as 0. Of 120
    // messages the pages start at 0, 50 and 100; the last ends at 150, which is not below 120, so
    // `has_more` is false.
    const end = Number(from) + MAX_PAGE
    const page = { items: items.slice(Number(from), end), has_more: end < items.length, page_token: String(end) }
    return { code: 0, data: page }
  }

  // A reply has no receiver of its own, so the message it answers decides whether it stands in the
  // team's chat.
  const isInTeam = (card: ShownMessage | undefined) =>
    card?.to === TEAM || history.some(({ message_id, chat_id }) => message_id === card?.answers && chat_id === TEAM)

  const accounts: Service = async (request, response) => {
    requests.push(`${request.method} ${request.headers.host} ${await readBody(request)}`)
    // Each request uses up one prepared answer. When none are left, the bot hears that the
    // approval is still pending.
    const answer = registration.shift() ?? { error: 'authorization_pending' }
    response.writeHead('error' in answer ? 400 : 200).end(JSON.stringify(answer))
  }

  const talk: SocketService = (opened) => {
    socket = opened
    opened.on('message', (data) => {
      const { headers, payload } = readFrame(data as Buffer)
      if (headers.type === 'ping')
        opened.send(writeFrame({ type: 'pong' }, { isControl: true, payload: Buffer.from('{}') }))
      else answers.set(headers.message_id ?? '', JSON.parse(Buffer.from(payload).toString()))
    })
  }

  /** In two parts, as long ones come. */
  function send(eventId: string, event_type: string, event: object): void {
    const text = Buffer.from(JSON.stringify({ schema: '2.0', header: { event_id: eventId, event_type }, event }))
    // The cut is made in bytes and may fall inside a character, so the receiver has to join the
    // parts before decoding. 301 bytes become 150 and 151, with `seq` 0 and 1.
    const middle = Math.floor(text.length / 2)
    for (const [seq, part] of [text.subarray(0, middle), text.subarray(middle)].entries()) {
      const headers = { type: 'event', message_id: eventId, sum: '2', seq: String(seq) }
      socket?.send(writeFrame(headers, { service: 33554678n, payload: part }))
    }
  }

  /** What is given takes the place of what is usual. Answers the message's id, which is that of its event, too. */
  function sendMessage(person: string, message: { readonly message_id?: string; readonly [name: string]: unknown }) {
    const { message_id: id = `om_${next++}` } = message
    const about = { message_id: id, chat_id: `oc_${person}`, chat_type: 'p2p', create_time: String(Date.now()) }
    // An id can be sent again to repeat an event. The earlier reply is removed first, so that what
    // is found afterwards belongs to this sending.
    answers.delete(id)
    send(id, 'im.message.receive_v1', {
      sender: { sender_id: { open_id: person }, sender_type: 'user' },
      message: { ...about, ...message },
    })
    return id
  }

  /** Somebody writes to the team. The bot hears of all of it, and can read it afterwards. Answers the message's id. */
  function sayInGroup(person: string, text: string, { isCall, root, message }: SaidInGroup = {}): string {
    const id = `om_${next++}`
    people.add(person)
    // A call stands in the text as a placeholder, which `mentions` resolves to the bot.
    const content = JSON.stringify({ text: isCall ? `@_user_1 ${text}` : text })
    const thread = root && { root_id: root, thread_id: `omt_${root}` }
    const about = { message_id: id, chat_id: TEAM, create_time: String(Date.now()), ...thread }
    const first = history.find(({ message_id }) => message_id === root)
    // The first message joins the thread only when somebody answers in it, so its stored entry is
    // changed afterwards.
    if (first && thread) first.thread_id = thread.thread_id
    const event = { message_type: 'text', content, chat_type: 'group', ...about, ...message }
    // The history names the type `msg_type`, the event `message_type`. The mentions differ too: a
    // plain id there, an object with `open_id` here.
    const { message_type: msg_type, ...said } = event
    const named = isCall ? [{ key: '@_user_1', name: 'helper' }] : []
    // Stored before the event goes out, so a bot that reads the history on hearing of the message
    // finds it there.
    history.push({
      ...{ ...said, msg_type, body: { content: event.content }, sender: { id: person, sender_type: 'user' } },
      mentions: named.map((one) => ({ ...one, id: 'ou_bot' })),
    })
    sendMessage(person, { ...event, mentions: named.map((one) => ({ ...one, id: { open_id: 'ou_bot' } })) })
    return id
  }

  const standIn: StandIn = {
    credentials: { appId: 'cli_helper1', appSecret: 'good', region: 'feishu' },
    services: {
      'open.feishu.cn': api,
      'open.larksuite.com': api,
      'accounts.feishu.cn': accounts,
      'accounts.larksuite.com': accounts,
    },
    sockets: { 'msg-frontier.feishu.cn': talk },
    requests,
    say(person, text) {
      sendMessage(person, { message_type: 'text', content: JSON.stringify({ text }) })
    },
    press(person, label) {
      const card = shown.findLast(({ buttons }) => buttons.some(({ text }) => text.content === label))
      const value = card?.buttons.find(({ text }) => text.content === label)?.value
      // The bot's reply to the press is found in `answers` under this id, such as press4.
      send(`press${next++}`, 'card.action.trigger', {
        operator: { open_id: person },
        action: { tag: 'button', value },
        context: { open_message_id: card?.id, open_chat_id: isInTeam(card) ? TEAM : 'oc_1' },
      })
    },
    shown: () => shown.map(({ text }) => text),
    cut: () => socket?.terminate(),
  }
  return { ...standIn, messages: shown, answers, files, registration, history, forbidden, sendMessage, sayInGroup }
}

/**
 * Makes ann into Ann; an empty string stays empty.
 */
const nameOf = (person: string) => person.slice(0, 1).toUpperCase() + person.slice(1)

/** All that a card says. */
function textOf(card: unknown): string {
  if (typeof card !== 'object' || card === null) return ''
  return Object.entries(card)
    .map(([name, value]) => (name === 'content' ? String(value) : textOf(value)))
    .filter(Boolean)
    .join('\n')
}
