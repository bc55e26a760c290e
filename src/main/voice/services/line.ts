import type { Duplex } from 'node:stream'
import { type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { WebSocket } from 'ws'
import { errorCode } from '../../foundation/errorCode'
import type { Network } from '../../foundation/network'
import { CONNECT_TIMEOUT_MS, PING_MS } from '../limits'
import { type AsrFailure, type AsrNews, type AsrProtocol, codeOf, VoiceFailureError } from './types'

const MAX_MESSAGE_BYTES = 4 * 1024 * 1024

/** It ends with its signal. */
export interface Line {
  send(message: JsonRecord): void
}

interface LineOptions {
  readonly network: Pick<Network, 'connect'>
  readonly signal: AbortSignal
  readonly onNews: (news: AsrNews) => void
  /** It stood, and has ended without anybody here wanting that. */
  readonly onLost: (failure: AsrFailure) => void
}

/** One connection to a service. Resolves when the service listens; fails with a `VoiceFailureError`. */
export function openLine(protocol: AsrProtocol, { network, signal, onNews, onLost }: LineOptions): Promise<Line> {
  return new Promise((resolve, reject) => {
    const socket = new WebSocket(protocol.url, {
      headers: protocol.headers,
      perMessageDeflate: false,
      maxPayload: MAX_MESSAGE_BYTES,
      // It calls back later, which the declared type doesn't know.
      createConnection: ((_options: unknown, done: (error: Error | null, opened?: Duplex) => void) => {
        network.connect(protocol.url, signal).then((opened) => done(null, opened), done)
      }) as never,
    })
    let isReady = false
    let isOver = false
    let isHeard = true
    const late = setTimeout(() => end({ reason: 'silent', isPassing: true }), CONNECT_TIMEOUT_MS)
    const pulse = setInterval(() => {
      if (socket.readyState !== WebSocket.OPEN) return
      if (!isHeard) return end({ reason: 'unreachable', isPassing: true })
      isHeard = false
      socket.ping()
    }, PING_MS)

    function end(failure?: AsrFailure): void {
      if (isOver) return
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
    const send = (message: JsonRecord) => {
      if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message))
    }

    if (signal.aborted) return end()
    signal.addEventListener('abort', close, { once: true })
    socket.on('open', () => protocol.greeting && send(protocol.greeting))
    socket.on('pong', () => {
      isHeard = true
    })
    socket.on('unexpected-response', (request, response) => {
      request.destroy()
      end(refusalOf(response.statusCode ?? 0))
    })
    socket.on('error', (error) => end({ reason: 'unreachable', isPassing: true, ...detailOf(errorCode(error)) }))
    socket.on('close', (code) => end({ reason: 'unreachable', isPassing: true, detail: `closed ${code}` }))
    socket.on('message', (data) => {
      isHeard = true
      const message = isOver ? undefined : parseJsonRecord(String(data))
      const news = message && protocol.read(message)
      if (!news) return
      if (news.kind === 'failure') return isReady && news.isHarmless ? undefined : end(news.failure)
      if (news.kind !== 'ready') return onNews(news)
      if (isReady) return
      isReady = true
      clearTimeout(late)
      resolve({ send })
    })
  })
}

const detailOf = (code: unknown) => {
  const detail = codeOf(code)
  return detail ? { detail } : {}
}

/** What the status of a refused connection means for the user. */
function refusalOf(status: number): AsrFailure {
  const detail = `HTTP ${status}`
  if (status === 401 || status === 403) return { reason: 'key', detail }
  if (status === 402) return { reason: 'quota', detail }
  if (status === 404 || (status >= 300 && status < 400)) return { reason: 'address', detail }
  const isPassing = status >= 500 || status === 429 || status === 408
  return { reason: isPassing ? 'unreachable' : 'refused', detail, isPassing }
}
