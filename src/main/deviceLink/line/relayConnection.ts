import type { Duplex } from 'node:stream'
import type { DeviceLinkStatus } from '@marnu/maker-shared/deviceLink/devices'
import { WebSocket } from 'ws'
import type { AccessTokens } from '../../cloud'
import { type Clock, steadyNow } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import type { Network } from '../../foundation/network'
import type { Logger } from '../../foundation/types'
import type { Ownership } from '../settings/ownership'
import type { ConnectionIssue } from '../types'
import { INBOUND_BYTES_PER_SECOND, INBOUND_FRAMES_PER_SECOND, MAX_FRAME_BYTES, SOCKET_BACKLOG_BYTES } from './limits'
import { computeReconnectDelayMs, type LineTiming } from './timing'
import { PROTOCOL_VERSION } from './wireFrames'

/** How the relay ends a connection. */
const TOKEN_REFUSED = 4401
const REPLACED = 4409
const CONGESTION = 4429
const LOST = 1006
const MAX_UNREAD_BYTES = 8 * 1024 * 1024
/** So many short connections in a row are worth telling. */
const MANY_SHORT_ONES = 3

export interface RelayOptions {
  readonly network: Pick<Network, 'connect'>
  readonly tokens: Pick<AccessTokens, 'ready'>
  /** What kind of tokens they are; by default those of an account. */
  readonly authorizationScheme?: string
  /** Empty while nobody knows where the relay is. */
  readonly url: () => string
  /** What this device says of itself. */
  readonly hello: () => object
  /** Of all that run on the owner's data, one speaks for this computer. */
  readonly ownership?: Ownership
  readonly timing: LineTiming
  readonly clock: Clock
  readonly log: Logger
}

export interface RelayEvents {
  readonly onFrame: (text: string) => void
  readonly onStatus: (status: DeviceLinkStatus) => void
  /** What keeps the connection from standing is another thing now, or nothing any more. */
  readonly onIssue: () => void
  /** More can be written now. */
  readonly onRoom: () => void
}

/** How a connection has ended; `onlineMs` is null when it never stood. */
interface End {
  readonly code: number
  readonly reason: string
  readonly onlineMs: number | null
}

/** One connection to the relay at a time, kept up until it is stopped. */
export function createRelayConnection(options: RelayOptions, { onFrame, onStatus, onIssue, onRoom }: RelayEvents) {
  const { network, tokens, authorizationScheme = 'Bearer', url, hello, ownership, timing, clock, log } = options
  let own: AbortController | undefined
  let status: DeviceLinkStatus = 'stopped'
  let issue: ConnectionIssue | undefined
  let socket: WebSocket | undefined
  let heardAt = 0
  let endPause: (() => void) | undefined
  let forgetRefusals = false

  function setStatus(next: DeviceLinkStatus): void {
    if (status === next) return
    status = next
    onStatus(next)
  }
  function noteIssue(kind?: ConnectionIssue['kind']): void {
    const before = issue?.kind
    issue = kind && { kind, at: clock.now() }
    if (kind !== before) onIssue()
  }

  function pause(milliseconds: number, signal: AbortSignal): Promise<void> {
    return new Promise((resolve) => {
      const end = () => {
        cancel()
        endPause = undefined
        signal.removeEventListener('abort', end)
        resolve()
      }
      const cancel = clock.setTimer(end, milliseconds)
      endPause = end
      signal.addEventListener('abort', end, { once: true })
    })
  }

  async function keepUp(signal: AbortSignal): Promise<void> {
    await ownership?.hold(signal, () => noteIssue('elsewhere'))
    let [attempt, congestion, short] = [0, 0, 0]
    let renewedAt = Number.NEGATIVE_INFINITY
    while (!signal.aborted) {
      const token = await tokens.ready().catch(() => null)
      if (signal.aborted) return
      const end = token && url() ? await connect(token.value, signal) : null
      if (signal.aborted) return
      if (end) log.info('the connection to the relay has ended', end)
      const isStable = (end?.onlineMs ?? 0) >= timing.stableMs
      if (isStable || forgetRefusals) [attempt, congestion, short] = [0, 0, 0]
      forgetRefusals = false
      if (end?.onlineMs != null && !isStable && ++short >= MANY_SHORT_ONES) noteIssue('unstable')
      congestion = end?.code === CONGESTION ? congestion + 1 : congestion
      let least = 0
      if (token && end?.code === TOKEN_REFUSED) {
        const isNew = steadyNow() - renewedAt < timing.renewalMs
        if (!isNew) renewedAt = steadyNow()
        if (!isNew && (await token.renew().catch(() => null))) continue
        noteIssue('auth-failed')
        least = timing.renewalMs
      }
      if (end?.code === REPLACED) {
        noteIssue('elsewhere')
        least = timing.congestionMaxMs
      }
      const delay = computeReconnectDelayMs({ attempt: attempt++, congestion, random: Math.random() }, timing)
      await pause(Math.max(delay, least), signal)
    }
  }

  /** One connection, from its begin to its end. */
  function connect(token: string, signal: AbortSignal): Promise<End> {
    return new Promise((resolve) => {
      const address = url()
      const opened = new WebSocket(address, {
        headers: { authorization: `${authorizationScheme} ${token}` },
        perMessageDeflate: false,
        maxPayload: MAX_FRAME_BYTES,
        followRedirects: false,
        // Whatever the relay sends, the host does other things in between.
        allowSynchronousEvents: false,
        // It calls back later, which the declared type doesn't know.
        createConnection: ((_options: unknown, done: (error: Error | null, stream?: Duplex) => void) => {
          network.connect(address, signal).then((stream) => done(null, stream), done)
        }) as never,
      })
      let onlineAt: number | null = null
      let isOver = false
      const relief = limitInbound(opened, clock)
      const timers = [clock.setTimer(() => end(LOST, 'no welcome'), timing.handshakeMs)]
      const close = () => end(1000, 'stopped')

      function end(code: number, reason: string): void {
        if (isOver) return
        isOver = true
        for (const cancel of [...timers, relief.stop]) cancel()
        signal.removeEventListener('abort', close)
        if (socket === opened) socket = undefined
        if (code === 1000 && opened.readyState === WebSocket.OPEN) {
          opened.close(1000)
          clock.setTimer(() => opened.terminate(), 1000)
        } else opened.terminate()
        if (!signal.aborted) setStatus('connecting')
        resolve({ code, reason: reason.slice(0, 200), onlineMs: onlineAt === null ? null : steadyNow() - onlineAt })
      }
      function beat(): void {
        if (isOver) return
        const silence = steadyNow() - heardAt
        if (silence > timing.pingMs * 2.5) return void end(LOST, 'nothing was heard any more')
        if (silence >= timing.pingMs / 2) opened.send(JSON.stringify({ v: PROTOCOL_VERSION, kind: 'ping' }))
        timers[0] = clock.setTimer(beat, timing.pingMs)
      }

      signal.addEventListener('abort', close, { once: true })
      opened.on('error', (error) => end(LOST, errorText(error)))
      opened.on('unexpected-response', (request, { statusCode = 0 }) => {
        request.destroy()
        end(statusCode === 401 ? TOKEN_REFUSED : LOST, `HTTP ${statusCode}`)
      })
      opened.on('close', (code, reason) => end(code, String(reason)))
      opened.on('open', () => opened.send(JSON.stringify({ v: PROTOCOL_VERSION, kind: 'hello', payload: hello() })))
      opened.on('message', (data, isBinary) => {
        if (isOver || isBinary) return
        heardAt = steadyNow()
        const text = String(data)
        relief.note(text.length)
        onFrame(text)
      })
      welcomed = () => {
        if (isOver || onlineAt !== null) return
        onlineAt = steadyNow()
        socket = opened
        if (issue && issue.kind !== 'unstable') issue = undefined
        timers[0]?.()
        timers[0] = clock.setTimer(beat, timing.pingMs)
        timers[1] = clock.setTimer(() => noteIssue(), timing.stableMs)
        setStatus('online')
      }
    })
  }
  let welcomed: () => void = () => {}

  return {
    start(): void {
      if (own) return
      own = new AbortController()
      setStatus('connecting')
      keepUp(own.signal).catch((error) => log.error('the relay is not followed any more', { error: errorText(error) }))
    },
    stop(): void {
      if (!own) return
      own.abort()
      own = undefined
      issue = undefined
      setStatus('stopped')
    },
    /** The relay has let this device in. */
    noteWelcome: () => welcomed(),
    connectNow(): void {
      forgetRefusals = true
      if (endPause) return void endPause()
      // It may be long dead, as after a sleep: whoever is there answers at once.
      const asked = socket
      const before = heardAt
      asked?.send(JSON.stringify({ v: PROTOCOL_VERSION, kind: 'ping' }))
      if (asked) clock.setTimer(() => heardAt === before && asked.terminate(), timing.pingMs / 2)
    },
    getStatus: () => status,
    getIssue: () => issue,
    hasRoom: () => socket !== undefined && socket.bufferedAmount < SOCKET_BACKLOG_BYTES,
    /** False when there is no connection. */
    send(text: string): boolean {
      if (socket?.readyState !== WebSocket.OPEN) return false
      socket.send(text, onRoom)
      // It has long stopped reading.
      if (socket.bufferedAmount > MAX_UNREAD_BYTES) socket.terminate()
      return true
    },
  }
}

/** Reads no faster than anything honest would speak. What comes on top waits with the relay, not in this process. */
function limitInbound(socket: WebSocket, clock: Clock) {
  let [frames, bytes] = [0, 0]
  let cancel: (() => void) | undefined
  const begin = () => {
    cancel = undefined
    ;[frames, bytes] = [0, 0]
    if (socket.isPaused) socket.resume()
  }
  return {
    note(length: number): void {
      frames++
      bytes += length
      cancel ??= clock.setTimer(begin, 1000)
      if (frames > INBOUND_FRAMES_PER_SECOND || bytes > INBOUND_BYTES_PER_SECOND) socket.pause()
    },
    stop: () => cancel?.(),
  }
}
