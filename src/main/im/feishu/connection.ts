/*
 * Holds one long connection to Feishu and hands its events to `onEvent`. It first asks over HTTP
 * for an address, opens a socket there, and pings until the socket closes. A frame goes from
 * `receive` through `join`, which gathers the parts of a long event, to `take`, which sends the
 * outcome back. Parts are kept per connection, so an unfinished event is lost with it.
 */
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { type JsonRecord, parseJsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { readBoundedText } from '../../foundation/boundedText'
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import { FinalError, openSocket, type PlatformSocket, RefusedError } from '../socket'
import type { ImHost } from '../types'
import { type FeishuCredentials, REGIONS } from './api'
import { type Frame, pingFrame, readFrame } from './frames'

const REQUEST_MS = 30_000
const USUAL_PING_S = 120
/** An event that is too long comes in parts. */
const MAX_OPEN_EVENTS = 20
const MAX_PARTS = 100

export interface Connecting {
  readonly host: ImHost
  readonly credentials: FeishuCredentials
  readonly signal: AbortSignal
  readonly noteConnected: () => void
  /**
   * Resolves when the platform may forget the event, with what it is to show, if anything. After a failure it comes
   * again.
   */
  readonly onEvent: (event: JsonRecord) => Promise<object | undefined>
}

/** One long connection from begin to end. */
export async function connectFeishu(connecting: Connecting): Promise<void> {
  const { host, signal, noteConnected, onEvent } = connecting
  const { url, pingMs } = await askForPlace(connecting)
  const openEvents = new BoundedMap<string, Map<number, Uint8Array>>(MAX_OPEN_EVENTS)

  function receive(data: string | Uint8Array, socket: PlatformSocket): void {
    if (typeof data === 'string') return
    const frame = readFrame(data)
    const payload =
      frame.headers.type === 'event' || frame.headers.type === 'card' ? join(openEvents, frame) : undefined
    // Not awaited, so a slow event doesn't hold up the frames behind it. Answers may therefore
    // leave in another order than the events came.
    if (payload) void take(frame, recordOf(parseJsonRecord(payload)), socket)
  }

  // Answers on the frame that completed the event, which for one in parts is the last to arrive.
  // The 500 is what makes the platform send it again.
  async function take(frame: Frame, event: JsonRecord, socket: PlatformSocket): Promise<void> {
    let answer: object
    try {
      const shown = await onEvent(event)
      answer = { code: 200, ...(shown && { data: Buffer.from(JSON.stringify(shown)).toString('base64') }) }
    } catch (error) {
      host.log.warn('an event of Feishu was not taken, and comes again', { error: errorText(error) })
      answer = { code: 500 }
    }
    // When the line is gone, the event comes again.
    socket.send(frame.answer(JSON.stringify(answer)))
  }

  const socket = await openSocket(
    host,
    url.href,
    (data, opened) => {
      // A frame that can't be read is logged and dropped; the connection lives on.
      try {
        receive(data, opened)
      } catch (error) {
        host.log.warn('a frame of Feishu was not understood', { error: errorText(error) })
      }
    },
    signal,
  )
  const ping = () => socket.send(pingFrame(Number(url.searchParams.get('service_id')) || 0))
  // Without `unref` this timer alone could keep the process running.
  const timer = setInterval(ping, pingMs).unref()
  try {
    noteConnected()
    // The first ping goes out at once, as the interval fires only after a full `pingMs`.
    ping()
    // Keeps the function going as long as the connection; however it ends, the timer is stopped.
    await socket.closed
  } finally {
    clearInterval(timer)
  }
}

/** The payload of an event once all of it is there. */
function join(open: Map<string, Map<number, Uint8Array>>, { headers, payload }: Frame): string | undefined {
  // A frame without `sum` counts as whole. Of three parts arriving as 2, 0, 1 the first two give
  // undefined and the third gives the text in the order 0, 1, 2.
  const [id = '', count] = [headers.message_id, Number(headers.sum) || 1]
  if (count === 1) return Buffer.from(payload).toString()
  const parts = open.get(id) ?? new Map<number, Uint8Array>()
  if (count > MAX_PARTS) return undefined
  // Parts are kept by number, so one that comes twice replaces itself and isn't counted again.
  open.set(id, parts.set(Number(headers.seq), payload))
  if (parts.size < count) return undefined
  open.delete(id)
  // The bytes are joined before decoding, since a character of several bytes may be split between
  // two parts.
  const inOrder = [...parts].sort(([a], [b]) => a - b).map(([, part]) => part)
  return Buffer.concat(inOrder).toString()
}

/** Where this app is to connect. */
async function askForPlace({ host, credentials, signal }: Connecting) {
  const { appId, appSecret, region } = credentials
  const response = await host.network.fetch(`${REGIONS[region].api}/callback/ws/endpoint`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', locale: 'en' },
    body: JSON.stringify({ AppID: appId, AppSecret: appSecret }),
    signal: AbortSignal.any([signal, timeLimit(REQUEST_MS)]),
  })
  const { code, msg, data } = recordOf(parseJsonRecord(await readBoundedText(response, 65_536)))
  const { URL: address, ClientConfig: config } = recordOf(data)
  // These two codes end in `FinalError` with a translated text; other refusals, also an answer
  // without a code, in `RefusedError`.
  if (code === 514) throw new FinalError(host.t('im.failure.credentials'))
  if (code === 403) throw new FinalError(host.t('im.failure.settings', { reason: textOf(msg) ?? 'forbidden' }))
  if (code !== 0) throw new RefusedError(`no connection: ${code ?? response.status} ${msg ?? ''}`)
  // A missing address becomes the text "undefined", which `URL` refuses by throwing.
  const url = new URL(String(address))
  if (url.protocol !== 'wss:') throw new RefusedError('the long connection has no safe address')
  // The interval comes in seconds: 90 gives 90,000 ms, and a missing one or 0 gives 120,000.
  return { url, pingMs: (Number(recordOf(config).PingInterval) || USUAL_PING_S) * 1000 }
}
