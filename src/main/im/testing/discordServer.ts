import type { WebSocket } from 'ws'
import type { Service, SocketService } from '../../foundation/network/serviceProxy.testing'
import { readBody, type StandIn } from './standIn'

const GATEWAY = 'gateway.discord.gg'
const RESUME_GATEWAY = 'gateway-us-east1-b.discord.gg'

export interface DiscordStandIn extends StandIn {
  /** `more` are further parts of the message, as Discord names them. */
  say(person: string, text: string, more?: object): void
  /** Where sessions were gone on with, nobody answers any more. */
  moveAway(): void
  /** The next message arrives, and its sender never hears of that. */
  loseNextAnswer(): void
  /** All requests get this status. */
  refuse(status: number | undefined): void
}

/** Stands for Discord, as one bot sees it. */
export function discordServer(): DiscordStandIn {
  const shown = new Map<string, { text: string; buttons: { label: string; custom_id: string }[] }>()
  const requests: string[] = []
  let socket: WebSocket | undefined
  let sequence = 0
  let nextId = 100
  let isResumed = false
  let isNextLost = false
  let refusal: number | undefined
  const byNonce = new Map<string, string>()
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
    if (refusal) return answer(refusal, { message: 'no' })
    if (request.headers.authorization !== `Bot ${DISCORD_TOKEN}`) return answer(401, { message: '401: Unauthorized' })
    const url = request.url ?? ''
    if (url.endsWith('/gateway/bot')) return answer(200, { url: `wss://${GATEWAY}` })
    if (url.endsWith('/users/@me')) return answer(200, { id: '1', username: 'helper' })
    if (url.endsWith('/users/@me/channels')) return answer(200, { id: '5' })
    if (/\/(callback|@me)$/.test(url)) return answer(204)
    const [, edited] = /\/messages\/(\d+)$/.exec(url) ?? []
    const { content, embeds, components, nonce, enforce_nonce } = JSON.parse(body) as {
      readonly nonce?: string
      readonly enforce_nonce?: boolean
      readonly content: string
      readonly embeds?: readonly { readonly description: string }[]
      readonly components?: readonly { readonly components: { label: string; custom_id: string }[] }[]
    }
    const id = edited ?? byNonce.get(enforce_nonce && nonce ? nonce : '') ?? String(nextId++)
    if (nonce) byNonce.set(nonce, id)
    const buttons = (components ?? []).flatMap((row) => row.components)
    shown.set(id, { text: content || embeds?.[0]?.description || '', buttons })
    if (isNextLost) {
      isNextLost = false
      return void response.destroy()
    }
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
        const session = { session_id: 's1', resume_gateway_url: `wss://${RESUME_GATEWAY}` }
        dispatch('READY', { ...session, user: { id: '1', username: 'helper' } })
      }
      if (op === 6) {
        isResumed = true
        for (const frame of missed.splice(0)) opened.send(frame)
        dispatch('RESUMED', {})
      }
    })
  }
  const sockets: Record<string, SocketService> = { [GATEWAY]: talk, [RESUME_GATEWAY]: talk }
  const file: Service = (_request, response) => void response.end('file')
  return {
    credentials: { token: DISCORD_TOKEN },
    services: { 'discord.com': service, 'cdn.discord.com': file },
    sockets,
    requests,
    say(person, text, more) {
      dispatch('MESSAGE_CREATE', {
        ...{ id: String(nextId++), channel_id: '5', content: text, author: { id: person, username: person } },
        ...more,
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
    moveAway: () => void delete sockets[RESUME_GATEWAY],
    loseNextAnswer() {
      isNextLost = true
    },
    refuse(status) {
      refusal = status
    },
  }
}

const DISCORD_TOKEN = `${Buffer.from('100200300400500600').toString('base64url')}.Gabcde.${'x'.repeat(38)}`
