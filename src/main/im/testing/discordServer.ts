import type { WebSocket } from 'ws'
import type { Service, SocketService } from '../../foundation/network/serviceProxy.testing'
import { readBody, type StandIn } from './standIn'

/** Stands for Discord, as one bot sees it. */
export function discordServer(): StandIn {
  const shown = new Map<string, { text: string; buttons: { label: string; custom_id: string }[] }>()
  const requests: string[] = []
  let socket: WebSocket | undefined
  let sequence = 0
  let nextId = 100
  let isResumed = false
  const missed: string[] = []
  const dispatch = (t: string, d: object) => {
    const frame = JSON.stringify({ op: 0, t, s: ++sequence, d })
    if (socket) socket.send(frame)
    else missed.push(frame)
  }
  const service: Service = async (request, response) => {
    const body = (await readBody(request)).toString()
    requests.push(`${request.method} ${request.url} ${body}`)
    const answer = (status: number, value?: object) =>
      void response.writeHead(status, { 'content-type': 'application/json' }).end(value && JSON.stringify(value))
    if (request.headers.authorization !== `Bot ${DISCORD_TOKEN}`) return answer(401, { message: '401: Unauthorized' })
    const url = request.url ?? ''
    if (url.endsWith('/gateway/bot')) return answer(200, { url: 'wss://gateway.discord.gg' })
    if (url.endsWith('/users/@me')) return answer(200, { id: '1', username: 'helper' })
    if (url.endsWith('/users/@me/channels')) return answer(200, { id: '5' })
    if (/\/(callback|@me)$/.test(url)) return answer(204)
    const [, edited] = /\/messages\/(\d+)$/.exec(url) ?? []
    const id = edited ?? String(nextId++)
    const { content, embeds, components } = JSON.parse(body) as {
      readonly content: string
      readonly embeds?: readonly { readonly description: string }[]
      readonly components?: readonly { readonly components: { label: string; custom_id: string }[] }[]
    }
    const buttons = (components ?? []).flatMap((row) => row.components)
    shown.set(id, { text: content || embeds?.[0]?.description || '', buttons })
    return answer(200, { id, channel_id: '5', content, author: { id: '1', username: 'helper', bot: true } })
  }
  const talk: SocketService = (opened) => {
    socket = opened
    opened.send(JSON.stringify({ op: 10, d: { heartbeat_interval: 20_000 } }))
    opened.on('close', () => {
      if (socket === opened) socket = undefined
    })
    opened.on('message', (data) => {
      const { op } = JSON.parse(String(data)) as { readonly op: number }
      if (op === 1) opened.send(JSON.stringify({ op: 11 }))
      if (op === 2) {
        const session = { session_id: 's1', resume_gateway_url: 'wss://gateway.discord.gg' }
        dispatch('READY', { ...session, user: { id: '1', username: 'helper' } })
      }
      if (op === 6) {
        isResumed = true
        for (const frame of missed.splice(0)) opened.send(frame)
        dispatch('RESUMED', {})
      }
    })
  }
  return {
    credentials: { token: DISCORD_TOKEN },
    services: { 'discord.com': service },
    sockets: { 'gateway.discord.gg': talk },
    requests,
    say(person, text) {
      dispatch('MESSAGE_CREATE', {
        ...{ id: String(nextId++), channel_id: '5', content: text, author: { id: person, username: person } },
      })
    },
    press(person, label) {
      const [id, card] =
        [...shown].findLast(([, { buttons }]) => buttons.some((button) => button.label === label)) ?? []
      const custom_id = card?.buttons.find((button) => button.label === label)?.custom_id
      dispatch('INTERACTION_CREATE', {
        ...{
          id: '9',
          token: 'x',
          type: 3,
          user: { id: person },
          message: { id, channel_id: '5' },
          data: { custom_id },
        },
      })
    },
    shown: () => [...shown.values()].map(({ text }) => text),
    cut: () => socket?.terminate(),
    wasGoneOn: () => isResumed,
  }
}

const DISCORD_TOKEN = `${Buffer.from('100200300400500600').toString('base64url')}.Gabcde.${'x'.repeat(38)}`
