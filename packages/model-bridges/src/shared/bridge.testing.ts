/*
 * Gives tests both ends of a bridge: a client that puts a handler behind a short-lived local
 * server, and a scripted upstream that records what it is asked. Both send their text through one
 * generator that cuts it into byte chunks, so stream readers have to put events together again.
 */
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { readSseEvents } from '../sse/reader'
import type { BridgeLogger, FetchFunction, JsonObject, LocalHandler, UpstreamResponse } from '../types'

export const silentLogger: BridgeLogger = { debug() {}, info() {}, warn() {}, error() {} }

export interface Answered {
  readonly status: number
  readonly headers: Headers
  readonly text: string
  /** The data of the stream's events. */
  readonly events: readonly JsonObject[]
}

/** Sends one request to a handler over real HTTP. */
export async function ask(
  handler: LocalHandler,
  url: string,
  body: unknown,
  headers: Readonly<Record<string, string>> = {},
): Promise<Answered> {
  const server = http.createServer((req, res) => {
    const aborter = new AbortController()
    res.on('close', () => aborter.abort())
    // The handler gets its url and body from the arguments of the call; the HTTP request itself
    // goes to the root with "{}" and only lends its headers.
    const context = { reqId: 'r1', method: 'POST', url, headers: req.headers, body, res, signal: aborter.signal }
    // Without this a handler that rejects would leave the request waiting; destroying the response
    // makes the fetch or the reading of its text fail.
    handler(context).catch((error) => res.destroy(error))
  })
  // Port 0 lets the system choose a free one, so tests can run side by side.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  try {
    const { port } = server.address() as AddressInfo
    const answer = await fetch(`http://127.0.0.1:${port}`, { method: 'POST', headers, body: '{}' })
    const text = await answer.text()
    const events: JsonObject[] = []
    if (answer.headers.get('content-type')?.startsWith('text/event-stream')) {
      // Events are parsed only for an event stream; for other content types the list stays empty
      // and the text holds the answer.
      for await (const some of readSseEvents(pieces(text, 1000)))
        events.push(...some.map(({ data }) => JSON.parse(data)))
    }
    return { status: answer.status, headers: answer.headers, text, events }
  } finally {
    // Kept-alive connections would otherwise hold the server open after the test.
    server.closeAllConnections()
    server.close()
  }
}

export interface Upstream {
  readonly fetch: FetchFunction
  readonly requests: {
    readonly address: string
    readonly headers: Readonly<Record<string, string>>
    readonly body: JsonObject
  }[]
}

/** An upstream that gives these answers in turn, each cut into small pieces. */
export function upstream(...answers: readonly Partial<UpstreamAnswer>[]): Upstream {
  const requests: Upstream['requests'] = []
  return {
    requests,
    async fetch(address, { headers, body }) {
      // The count of earlier requests picks the answer, so this must run before the push below.
      // With two answers, the third request gets the second one again; with none, the defaults
      // give an empty stream with status 200.
      const {
        status = 200,
        type = 'text/event-stream',
        text,
        events = [],
        extra = {},
        failure,
      } = answers[Math.min(requests.length, answers.length - 1)] ?? {}
      requests.push({ address, headers, body: JSON.parse(String(body)) })
      const known = new Headers({ 'content-type': type, ...extra })
      // A given text wins over events, even an empty one.
      const whole = text ?? events.map((data) => `data: ${JSON.stringify(data)}\n\n`).join('')
      return { status, headers: known, body: pieces(whole, 7, failure) } satisfies UpstreamResponse
    },
  }
}

export interface UpstreamAnswer {
  readonly status: number
  readonly type: string
  readonly text: string
  readonly events: readonly JsonObject[]
  readonly extra: Readonly<Record<string, string>>
  /** Breaks the connection at the end. */
  readonly failure: Error
}

async function* pieces(text: string, size: number, failure?: Error) {
  const bytes = Buffer.from(text)
  // Cuts by bytes, not characters: 20 bytes at size 7 give 7, 7 and 6, and a character of several
  // bytes may be split.
  for (let at = 0; at < bytes.length; at += size) yield bytes.subarray(at, at + size)
  if (failure) throw failure
}
