import { parseJsonRecord } from '@marnu/maker-shared/records'
import { FinalError, openSocket, type PlatformSocket, RefusedError } from '../socket'
import type { ImHost } from '../types'
import type { DiscordRest } from './rest'

/** Servers with their channels, what is said there, and private chats. */
const INTENTS = (1 << 0) | (1 << 9) | (1 << 12)
/** Without it the words of a server's messages are missing where they don't name the bot. The user has to switch it on. */
const MESSAGE_CONTENT = 1 << 15
const DISALLOWED_INTENTS = 4014
const RESUMABLE_CLOSE = 4000
/** A wrong token, or settings that no second try mends. */
const HOPELESS = new Set([4004, 4010, 4011, 4012, 4013, 4014])
const NEW_SESSION = new Set([4001, 4003, 4005, 4007, 4009])

interface Session {
  readonly id: string
  /** Unknown once it has led nowhere. */
  resumeUrl: string | undefined
  sequence: number
}

export interface GatewayEvents {
  ready(user: { readonly id: string; readonly username: string }): void
  /** Of what is said in servers, only what names the bot can be read. */
  mayNotRead(): void
  dispatch(type: string, data: Readonly<Record<string, unknown>>): void
}

/** One connection after the other. A session that was cut is gone on with, and brings what was missed. */
export function createGateway(host: ImHost, token: string, ask: DiscordRest, events: GatewayEvents) {
  let session: Session | undefined
  let mayRead = true

  return async function connect(signal: AbortSignal, noteConnected: () => void): Promise<void> {
    const resumed = session
    const base = resumed?.resumeUrl ?? (await ask<{ readonly url: string }>('GET', '/gateway/bot')).url
    let isSessionOpen = false
    let heartbeat: NodeJS.Timeout | undefined
    let isAnswered = true
    let socket: PlatformSocket | undefined
    const tell = (op: number, d: unknown) => socket?.send(JSON.stringify({ op, d }))
    function beat(): void {
      if (isAnswered) tell(1, session?.sequence ?? null)
      else socket?.close(RESUMABLE_CLOSE)
      isAnswered = false
    }

    function receive(data: string | Uint8Array, opened: PlatformSocket): void {
      socket = opened
      const { op, d, s, t } = parseJsonRecord(String(data)) ?? {}
      const about = (d ?? {}) as Readonly<Record<string, unknown>>
      if (op === 10) {
        const every = Number(about.heartbeat_interval) || 40_000
        heartbeat = setTimeout(() => {
          beat()
          heartbeat = setInterval(beat, every).unref()
        }, every * Math.random()).unref()
        if (resumed) tell(6, { token, session_id: resumed.id, seq: resumed.sequence })
        else
          tell(2, {
            token,
            intents: INTENTS | (mayRead ? MESSAGE_CONTENT : 0),
            properties: { os: process.platform, browser: 'marnu', device: 'marnu' },
          })
      } else if (op === 11) isAnswered = true
      else if (op === 1) tell(1, session?.sequence ?? null)
      else if (op === 7) socket?.close(RESUMABLE_CLOSE)
      else if (op === 9) {
        if (d !== true) session = undefined
        socket?.close(RESUMABLE_CLOSE)
      } else if (op === 0) {
        if (t === 'READY') {
          session = { id: String(about.session_id), resumeUrl: String(about.resume_gateway_url), sequence: 0 }
          events.ready(about.user as { id: string; username: string })
        }
        if (session && typeof s === 'number') session.sequence = s
        if (t === 'READY' || t === 'RESUMED') {
          isSessionOpen = true
          noteConnected()
        } else events.dispatch(String(t), about)
      }
    }

    try {
      if (new URL(base).protocol !== 'wss:') throw new RefusedError('the gateway has no safe address')
      socket = await openSocket(host, `${base}/?v=10&encoding=json`, receive, signal)
      const { code, reason } = await socket.closed
      if (code === DISALLOWED_INTENTS && mayRead) {
        mayRead = false
        events.mayNotRead()
        return
      }
      if (HOPELESS.has(code))
        throw new FinalError(host.t(code === 4004 ? 'im.failure.token' : 'im.failure.settings', { reason }))
      if (NEW_SESSION.has(code)) session = undefined
    } finally {
      clearTimeout(heartbeat)
      clearInterval(heartbeat)
      // The session itself may go on at the common address.
      if (resumed && !isSessionOpen) resumed.resumeUrl = undefined
    }
  }
}
