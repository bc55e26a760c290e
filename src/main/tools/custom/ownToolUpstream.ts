import { setImmediate as nextTurn } from 'node:timers/promises'
import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import { untilAborted } from '../../foundation/untilAborted'
import type { ReachableServer } from './ownToolRecords'

export const CONNECT_LIMIT_MS = 15_000
/** One answer of a server; whoever sends more than this is cut off. */
const MAX_ANSWER_BYTES = 32 * 1024 * 1024
/** A stream that says more than this at once would keep the app from all else. */
const MAX_BURST_BYTES = 2 * MAX_ANSWER_BYTES
const BURST_MS = 10_000
/** Each event is work, however short it is. */
const EVENT_BYTES = 10_000

export const noAnswer = () => new Error('the server does not answer')

/** A way to a server of the user. `onFlood`: the server talks without end, and nobody listens any more. */
export function createUpstream(
  fetch: typeof globalThis.fetch,
  { url, transport: kind, headers }: ReachableServer,
  onFlood: (error: Error) => void,
): Transport {
  const options = { fetch: boundedFetch(fetch, onFlood), requestInit: { headers: { ...headers } } }
  const address = new URL(url)
  const transport =
    kind === 'sse' ? new SSEClientTransport(address, options) : new StreamableHTTPClientTransport(address, options)
  return transport as Transport
}

/** Waits no longer for a server than whoever has just begun a conversation would. */
export async function withinConnectLimit<T>(work: Promise<T>): Promise<T> {
  const giveUp = new AbortController()
  const timer = setTimeout(() => giveUp.abort(noAnswer()), CONNECT_LIMIT_MS)
  try {
    return await untilAborted(work, giveUp.signal)
  } finally {
    clearTimeout(timer)
  }
}

/** The server is told that nobody needs it any more, as far as it can hear that. */
export async function closeUpstream(transport: Transport): Promise<void> {
  if (transport instanceof StreamableHTTPClientTransport) {
    await withinConnectLimit(transport.terminateSession()).catch(() => undefined)
  }
  await transport.close().catch(() => undefined)
}

const tooMuch = () => new Error('the server said more than was expected')

/** What opens a server goes nowhere else, and no answer fills the memory. */
function boundedFetch(fetch: typeof globalThis.fetch, onFlood: (error: Error) => void) {
  return async (url: string | URL, init?: RequestInit): Promise<Response> => {
    const response = await fetch(url, { ...init, redirect: 'manual' })
    if (response.status >= 300 && response.status < 400) {
      throw new Error(`the server leads to another address: ${response.headers.get('location') ?? 'unknown'}`)
    }
    if (!response.body) return response
    const isStream = response.headers.get('content-type')?.startsWith('text/event-stream')
    let size = 0
    let burst = { bytes: 0, since: Date.now() }
    const counted = response.body.pipeThrough(
      new TransformStream<Uint8Array, Uint8Array>({
        async transform(chunk, controller) {
          // Each event of a stream is an answer.
          const events = isStream
            ? (Buffer.from(chunk)
                .toString('latin1')
                .match(/\n\r?\n/g)?.length ?? 0)
            : 0
          size = events ? 0 : size + chunk.length
          if (Date.now() - burst.since > BURST_MS) burst = { bytes: 0, since: Date.now() }
          burst.bytes += chunk.length + events * EVENT_BYTES
          const isFlood = size > MAX_ANSWER_BYTES || burst.bytes > MAX_BURST_BYTES
          if (isFlood) controller.error(tooMuch())
          else controller.enqueue(chunk)
          // Else whoever waits for an answer from this stream would wait on.
          if (isFlood && isStream) onFlood(tooMuch())
          // Each piece in a turn of its own, so that everybody else has theirs in between.
          if (isStream) await nextTurn()
        },
      }),
    )
    const { status, statusText, headers } = response
    return new Response(counted, { status, statusText, headers })
  }
}
