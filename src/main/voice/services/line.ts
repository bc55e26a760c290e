/*
 * Holds one WebSocket to a speech service and hides its states behind a promise and two callbacks.
 * The promise settles when the service listens or the attempt fails; after that, recognised text
 * goes to `onNews` and an unwanted end to `onLost`. All endings run through `end`, where the first
 * cause counts. The protocol object supplies the address, the greeting and the reading of
 * messages, so nothing here depends on a particular service.
 */
import type { Duplex } from 'node:stream'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { WebSocket } from 'ws'
import { errorCode } from '../../foundation/errorCode'
import type { Network } from '../../foundation/network'
import type { Logger } from '../../foundation/types'
import { MAX_MESSAGE_BYTES, PING_MS } from '../limits'
import { type AsrFailure, type AsrMessage, type AsrNews, type AsrProtocol, codeOf, VoiceFailureError } from './types'

/** It ends with its signal, too. */
export interface Line {
  /**
   * Does nothing while the socket isn't open, so sound sent after the end is dropped without an
   * error.
   */
  send(message: AsrMessage): void
  close(): void
}

interface LineOptions {
  readonly network: Pick<Network, 'connect'>
  readonly log: Pick<Logger, 'info'>
  readonly signal: AbortSignal
  /** How long it may take until the service listens. */
  readonly limitMs: number
  /**
   * Not told of 'ready', which resolves the promise instead.
   */
  readonly onNews: (news: AsrNews) => void
  /** It stood, and has ended without anybody here wanting that. */
  readonly onLost: (failure: AsrFailure) => void
}

/** One connection to a service. Resolves when the service listens; fails with a `VoiceFailureError`. */
export function openLine(protocol: AsrProtocol, options: LineOptions): Promise<Line> {
  const { network, log, signal, limitMs, onNews, onLost } = options
  return new Promise((resolve, reject) => {
    const socket = new WebSocket(protocol.url, {
      headers: protocol.headers,
      perMessageDeflate: false,
      maxPayload: MAX_MESSAGE_BYTES,
      // It calls back later, which the declared type doesn't know.
      createConnection: ((_options: unknown, done: (error: Error | null, opened?: Duplex) => void) => {
        // Nothing may be returned here: Node would take a returned value for the finished socket
        // and not wait for `done`.
        network.connect(protocol.url, signal).then((opened) => done(null, opened), done)
      }) as never,
    })
    let isReady = false
    let isOver = false
    // True after a message or a pong, false from each ping on.
    let isHeard = true
    const late = setTimeout(() => end({ reason: 'silent', isPassing: true }), limitMs)
    // A silent line is found after one to two intervals: one tick sends the ping, and the next
    // ends the line if nothing has come since.
    const pulse = setInterval(() => {
      if (socket.readyState !== WebSocket.OPEN) return
      if (!isHeard) return end({ reason: 'unreachable', isPassing: true })
      isHeard = false
      socket.ping()
    }, PING_MS)

    // Without a failure the end was wanted: `onLost` stays quiet, and only a caller still waiting
    // for the line gets a rejection.
    function end(failure?: AsrFailure): void {
      if (isOver) return
      // Set before `terminate`, whose own 'close' event calls `end` again and would otherwise
      // report a second loss.
      isOver = true
      clearTimeout(late)
      clearInterval(pulse)
      signal.removeEventListener('abort', close)
      socket.terminate()
      const known = failure ?? { reason: 'unreachable', isPassing: true }
      if (!isReady) reject(new VoiceFailureError(known))
      else if (failure) onLost(failure)
    }
    const close = () => end()
    const send = (message: AsrMessage) => {
      // `ws` throws when something is sent while it still connects.
      if (socket.readyState !== WebSocket.OPEN) return
      socket.send(message instanceof Uint8Array ? message : JSON.stringify(message))
    }
    function begin(): void {
      if (isReady) return
      isReady = true
      clearTimeout(late)
      resolve({ send, close })
    }

    if (signal.aborted) return end()
    signal.addEventListener('abort', close, { once: true })
    socket.on('upgrade', ({ headers }) => {
      const lineId = codeOf(headers[protocol.lineIdHeader ?? ''])
      if (lineId) log.info('a line to the speech service stands', { lineId })
    })
    socket.on('open', () => {
      // Goes out before the promise resolves, and so ahead of anything the caller sends.
      if (protocol.greeting) send(protocol.greeting)
      if (protocol.isReadyAtOnce) begin()
    })
    socket.on('pong', () => {
      isHeard = true
    })
    socket.on('unexpected-response', (request, response) => {
      // With a listener for this event, `ws` leaves it to the listener to end the request.
      request.destroy()
      end(refusalOf(response.statusCode ?? 0))
    })
    // A 'close' follows an error, but then the line is over already and this more exact detail
    // stays.
    socket.on('error', (error) => end({ reason: 'unreachable', isPassing: true, ...detailOf(errorCode(error)) }))
    socket.on('close', (code) => end({ reason: 'unreachable', isPassing: true, detail: `closed ${code}` }))
    socket.on('message', (data) => {
      isHeard = true
      if (isOver) return
      const message = protocol.unpack ? protocol.unpack(data as Buffer) : parseJsonRecord(String(data))
      const news = message && protocol.read(message)
      if (!news) return
      // Before the line is ready even a harmless failure ends it; afterwards such a one is
      // ignored.
      if (news.kind === 'failure') return isReady && news.isHarmless ? undefined : end(news.failure)
      if (news.kind === 'ready') begin()
      else onNews(news)
    })
  })
}

/**
 * Leaves the key out altogether where there is no usable code.
 */
const detailOf = (code: unknown) => {
  const detail = codeOf(code)
  return detail ? { detail } : {}
}

/** What the status of a refused connection means for the user. */
export function refusalOf(status: number): AsrFailure {
  const detail = `HTTP ${status}`
  if (status === 401 || status === 403) return { reason: 'key', detail }
  if (status === 402) return { reason: 'quota', detail }
  if (status === 404 || (status >= 300 && status < 400)) return { reason: 'address', detail }
  // 429 gives 'unreachable' and is passing; 400 gives 'refused' and is not. A missing status
  // arrives as 0 and counts as refused.
  const isPassing = status >= 500 || status === 429 || status === 408
  return { reason: isPassing ? 'unreachable' : 'refused', detail, isPassing }
}
