import type { WebSocket } from 'ws'
import type { SocketService } from '../../foundation/network/serviceProxy.testing'
import type { StandIn } from './standIn'

/** Stands for WeCom, as one bot sees it. */
export function wecomServer(): StandIn {
  const shown: string[] = []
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
          readonly stream?: { readonly finish: boolean; readonly content: string }
          readonly markdown?: { readonly content: string }
        }
      }
      const isRefused = cmd === 'aibot_subscribe' && body.secret !== 'good'
      if (cmd === 'aibot_subscribe' && !isRefused) socket = opened
      if (body.stream?.finish) shown.push(body.stream.content)
      if (body.markdown) shown.push(body.markdown.content)
      opened.send(
        JSON.stringify({ headers, errcode: isRefused ? 40001 : 0, errmsg: isRefused ? 'invalid secret' : 'ok' }),
      )
    })
  }
  return {
    credentials: { botId: 'bot1', secret: 'good' },
    services: {},
    sockets: { 'openws.work.weixin.qq.com': talk },
    requests,
    say(person, text) {
      const body = {
        msgid: `m${next++}`,
        chattype: 'single',
        from: { userid: person },
        msgtype: 'text',
        text: { content: text },
      }
      socket?.send(JSON.stringify({ cmd: 'aibot_msg_callback', headers: { req_id: `r${next}` }, body }))
    },
    shown: () => shown,
    cut: () => socket?.terminate(),
  }
}
