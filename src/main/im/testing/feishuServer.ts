import type { IncomingMessage } from 'node:http'
import type { WebSocket } from 'ws'
import type { Service, SocketService } from '../../foundation/network/serviceProxy.testing'
import { readFrame, writeFrame } from '../feishu/frames'
import { readBody, type StandIn } from './standIn'

interface ShownMessage {
  readonly id: string
  text: string
  buttons: readonly { readonly text: { readonly content: string }; readonly value: object }[]
  /** The message that it answers, and whether that opens a thread. */
  readonly answers: string | undefined
  readonly isInThread: boolean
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
  /** What else the history of the chat holds. */
  const history: object[] = []
  let socket: WebSocket | undefined
  let next = 1

  const api: Service = async (request, response) => {
    const body = (await readBody(request)).toString('latin1')
    const url = new URL(request.url ?? '', 'https://open.feishu.cn')
    requests.push(`${request.method} ${request.url} ${Buffer.from(body, 'latin1')}`)
    const file = files.get(url.pathname.split('/').at(-1) ?? '')
    if (file) return void response.writeHead(200).end(file)
    const answer = answerTo(request, url.pathname, body)
    response.writeHead(answer.code ? 400 : 200, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
  }

  function answerTo(
    { method, headers }: IncomingMessage,
    path: string,
    body: string,
  ): Readonly<Record<string, unknown>> {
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
    if (headers.authorization !== 'Bearer t-1') return { code: 99991663, msg: 'token invalid' }
    if (path.endsWith('/bot/v3/info')) return { code: 0, bot: { app_name: 'helper', open_id: 'ou_bot' } }
    if (path.includes('/reactions')) return { code: 0, data: { reaction_id: 'r1' } }
    if (path.endsWith('/im/v1/images') || path.endsWith('/im/v1/files')) {
      const key = `key${next++}`
      return { code: 0, data: { image_key: key, file_key: key } }
    }
    const [, id] = /\/messages\/(om_\w+)/.exec(path) ?? []
    if (method === 'GET') {
      const known = shown.find((message) => message.id === id)
      // Of cards only the words come back.
      const content = JSON.stringify({ title: null, elements: [[{ tag: 'text', text: known?.text }]] })
      const items = known && [{ msg_type: 'interactive', body: { content }, sender: { sender_type: 'app' } }]
      return { code: 0, data: { items: items ?? history } }
    }
    const content = JSON.parse(given.content)
    const buttons = (content.elements ?? []).flatMap(({ actions }: { actions?: object[] }) => actions ?? [])
    const text = content.text ?? content.image_key ?? content.file_key ?? textOf(content)
    if (method === 'PATCH') {
      const message = shown.find((one) => one.id === id)
      if (!message) return { code: 230001, msg: 'no such message' }
      Object.assign(message, { text, buttons })
      return { code: 0, data: {} }
    }
    const message = { id: `om_${next++}`, text, buttons, answers: id, isInThread: given.reply_in_thread === true }
    shown.push(message)
    return { code: 0, data: { message_id: message.id, chat_id: 'oc_1' } }
  }

  const accounts: Service = async (request, response) => {
    requests.push(`${request.method} ${request.headers.host} ${await readBody(request)}`)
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
    answers.delete(id)
    send(id, 'im.message.receive_v1', {
      sender: { sender_id: { open_id: person }, sender_type: 'user' },
      message: { ...about, ...message },
    })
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
      send(`press${next++}`, 'card.action.trigger', {
        operator: { open_id: person },
        action: { tag: 'button', value },
        context: { open_message_id: card?.id, open_chat_id: 'oc_1' },
      })
    },
    shown: () => shown.map(({ text }) => text),
    cut: () => socket?.terminate(),
  }
  return { ...standIn, messages: shown, answers, files, registration, history, sendMessage }
}

/** All that a card says. */
function textOf(card: unknown): string {
  if (typeof card !== 'object' || card === null) return ''
  return Object.entries(card)
    .map(([name, value]) => (name === 'content' ? String(value) : textOf(value)))
    .filter(Boolean)
    .join('\n')
}
