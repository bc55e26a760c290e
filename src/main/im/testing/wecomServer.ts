/*
 * Talks to the bot over a WebSocket and keeps what a chat would show. Each frame from the bot is
 * recorded, applied to `shown` or `streams`, and acknowledged. A subscription with the right
 * secret decides which socket `say` and `cut` use afterwards.
 */
import type { WebSocket } from 'ws'
import type { Service, SocketService } from '../../foundation/network/serviceProxy.testing'
import type { StandIn } from './standIn'

export interface WecomStandIn extends StandIn {
  /** `more` are further parts of the message, as WeCom names them. */
  say(person: string, text: string, more?: object): void
  /** Messages whose last words are still to come. */
  unfinished(): readonly string[]
}

/** What is said to the bot in a group. */
export const inGroup = (chatid: string) => ({ chattype: 'group', chatid })

/** Stands for WeCom, as one bot sees it. */
export function wecomServer(): WecomStandIn {
  const shown: string[] = []
  // The latest text of each stream by its id; every frame brings the whole text, not an addition.
  const streams = new Map<string, string>()
  const requests: string[] = []
  let socket: WebSocket | undefined
  let next = 1
  const talk: SocketService = (opened) => {
    opened.on('message', (data) => {
      requests.push(String(data))
      const {
        cmd,
        headers,
        body = {},
      } = JSON.parse(String(data)) as {
        readonly cmd: string
        readonly headers: object
        readonly body?: {
          readonly secret?: string
          readonly stream?: { readonly id: string; readonly finish: boolean; readonly content: string }
          readonly markdown?: { readonly content: string }
        }
      }
      const isRefused = cmd === 'aibot_subscribe' && body.secret !== 'good'
      // Until a subscription succeeds there is no socket, and what is said goes nowhere.
      if (cmd === 'aibot_subscribe' && !isRefused) socket = opened
      const { id = '', finish = false, content = '' } = body.stream ?? {}
      // A stream sent as "He" and then finished with "Hello" adds only "Hello" to `shown`.
      if (finish) {
        shown.push(content)
        streams.delete(id)
      } else if (body.stream) streams.set(id, content)
      if (body.markdown) shown.push(body.markdown.content)
      // The headers go back as they came, also with a refusal, so the bot can match the reply to
      // its request.
      opened.send(
        JSON.stringify({ headers, errcode: isRefused ? 40001 : 0, errmsg: isRefused ? 'invalid secret' : 'ok' }),
      )
    })
  }
  const file: Service = (_request, response) => void response.end('file')
  return {
    credentials: { botId: 'bot1', secret: 'good' },
    services: { 'cos.work.weixin.qq.com': file },
    sockets: { 'openws.work.weixin.qq.com': talk },
    requests,
    say(person, text, more) {
      // `more` comes last, so `inGroup` can turn the single chat into a group.
      const body = {
        msgid: `m${next++}`,
        chattype: 'single',
        from: { userid: person },
        msgtype: 'text',
        text: { content: text },
        ...more,
      }
      socket?.send(JSON.stringify({ cmd: 'aibot_msg_callback', headers: { req_id: `r${next}` }, body }))
    },
    shown: () => shown,
    unfinished: () => [...streams.values()],
    cut: () => socket?.terminate(),
  }
}
