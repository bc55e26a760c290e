/*
 * Answers DingTalk's HTTP calls for a bot under test and pushes chat messages to it over a
 * WebSocket. One handler serves both hosts and tells them apart by the host name. The bot logs in,
 * asks where to connect and opens the socket, which is kept so that `say`, `cut` and `retire` can
 * act on it. What the bot then sends over HTTP is gathered for `shown`. Until a socket is open,
 * `say` and `retire` send nothing.
 */
import type { WebSocket } from 'ws'
import type { Service, SocketService } from '../../foundation/network/serviceProxy.testing'
import { readBody, type StandIn } from './standIn'

export interface DingTalkStandIn extends StandIn {
  /** `more` are further parts of the message, as DingTalk names them. */
  say(person: string, text: string, more?: object): void
  /** Says that the connection ends soon. */
  retire(): void
  /** All requests get this status. */
  refuse(status: number | undefined): void
  /** The next login waits until what this answers is called. */
  holdLogin(): () => void
  /** What was uploaded, by its id. */
  readonly files: ReadonlyMap<string, string>
  /** How many were opened. */
  readonly connections: () => number
}

/** Stands for DingTalk, as one robot sees it. */
export function dingtalkServer(): DingTalkStandIn {
  const shown: string[] = []
  const requests: string[] = []
  let socket: WebSocket | undefined
  // Numbers uploads and messages alike, so an upload between two messages leaves a gap in the
  // numbers of both.
  let next = 1
  let connections = 0
  let refusal: number | undefined
  let held: Promise<void> | undefined
  const files = new Map<string, string>()
  const service: Service = async (request, response, host) => {
    if (request.url === '/picture') return void response.end(Buffer.from('89504e470d0a1a0a', 'hex'))
    const body = (await readBody(request)).toString()
    requests.push(`${host}${request.url} ${body}`)
    // An upload's body need not be JSON, so it has to be answered before the parse below.
    if (request.url?.startsWith('/media/upload?')) {
      const id = `@media${next++}`
      files.set(id, body)
      return void response.end(JSON.stringify({ errcode: 0, media_id: id }))
    }
    const given = JSON.parse(body) as Readonly<Record<string, unknown>> & {
      markdown?: { text: string }
      msgParam?: string
    }
    const answer = (status: number, value: object) =>
      void response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
    if (refusal) return answer(refusal, { message: 'no' })
    if (host === 'oapi.dingtalk.com') {
      shown.push(given.markdown?.text ?? '')
      return answer(200, { errcode: 0, errmsg: 'ok' })
    }
    if (request.url?.endsWith('/accessToken')) {
      // The hold is taken away before the wait, so it stops one login and a second one passes at
      // once. With no hold, `wait` is undefined and the await goes straight on.
      const wait = held
      held = undefined
      await wait
      return given.appSecret === 'good'
        ? answer(200, { accessToken: 'a1', expireIn: 7200 })
        : answer(400, { message: 'no' })
    }
    if (request.url?.endsWith('/open')) return answer(200, { endpoint: 'wss://api.dingtalk.com/connect', ticket: 't' })
    if (request.url?.endsWith('/messageFiles/download')) {
      return answer(200, { downloadUrl: 'https://api.dingtalk.com/picture' })
    }
    if (request.url?.endsWith('/batchSend') || request.url?.endsWith('/groupMessages/send')) {
      // `msgParam` is a JSON string within the JSON body, so it needs a parse of its own.
      const { text, photoURL, mediaId } = JSON.parse(given.msgParam ?? '{}') as Readonly<Record<string, string>>
      shown.push(text ?? photoURL ?? mediaId ?? '')
    }
    return answer(200, {})
  }
  const talk: SocketService = (opened) => {
    socket = opened
    connections++
  }
  return {
    credentials: { appKey: 'ding1', appSecret: 'good' },
    services: { 'api.dingtalk.com': service, 'oapi.dingtalk.com': service },
    sockets: { 'api.dingtalk.com': talk },
    requests,
    say(person, text, more) {
      const data = {
        ...{
          conversationId: 'cid1',
          conversationType: '1',
          msgId: `msg${next++}`,
          msgtype: 'text',
          text: { content: text },
        },
        ...{ robotCode: 'ding1', senderId: `$:${person}`, senderStaffId: person, senderNick: person },
        sessionWebhook: 'https://oapi.dingtalk.com/robot/sendBySession?session=1',
        sessionWebhookExpiredTime: Date.now() + 3_600_000,
        ...more,
      }
      const headers = { topic: '/v1.0/im/bot/messages/get', messageId: `m${next}`, contentType: 'application/json' }
      socket?.send(JSON.stringify({ specVersion: '1.0', type: 'CALLBACK', headers, data: JSON.stringify(data) }))
    },
    shown: () => shown,
    cut: () => socket?.terminate(),
    retire: () => socket?.send(JSON.stringify({ type: 'SYSTEM', headers: { topic: 'disconnect' }, data: '{}' })),
    refuse(status) {
      refusal = status
    },
    holdLogin() {
      let release = () => {}
      // The promise runs this function at once, so `release` is already its resolve when it is
      // returned.
      held = new Promise((resolve) => {
        release = resolve
      })
      return release
    },
    files,
    // A function, since a plain number would stay at what it was when the object was made.
    connections: () => connections,
  }
}
