import type { IncomingHttpHeaders } from 'node:http'
import { profileOf } from '@marnu/model-bridges/compatibility/index'
import { isObject, parseJson } from '@marnu/model-bridges/shared/json'
import { errorText } from '../foundation/errorCode'
import {
  describeUpstreamRequestFailure,
  type Network,
  redactProxy,
  UPSTREAM_LOOPBACK_REFUSED_CODE,
} from '../foundation/network'
import type { Logger } from '../foundation/types'
import { MAX_ERROR_BODY_BYTES } from './limits'
import type { ErrorFacts } from './protocols'
import { sentCredentials } from './sentCredentials'

interface UpstreamRequest {
  readonly reqId: string
  readonly method: string
  readonly headers: Readonly<Record<string, string | string[]>>
  readonly body?: string | Uint8Array
  readonly signal?: AbortSignal
}

export interface UpstreamAnswer {
  readonly status: number
  readonly headers: IncomingHttpHeaders
  /** That of a refusal comes without the credentials that were sent. */
  readonly body: AsyncIterable<Buffer>
  /** For a refusal that came as a success. */
  readonly hideCredentials: (text: string) => string
  /** For whoever doesn't read the body. */
  discard(): void
}

export type SendUpstream = (address: string, init: UpstreamRequest) => Promise<UpstreamAnswer>

/** The upstream gave no answer. The message is for the user. */
export class UpstreamUnreachableError extends Error {
  readonly code: string
  constructor(message: string, code = 'upstream_unreachable') {
    super(message)
    this.code = code
  }
  /** Nobody starts that local server while an agent tries again. */
  get isFinal(): boolean {
    return this.code === UPSTREAM_LOOPBACK_REFUSED_CODE
  }
  /** Agents try again after every 5xx, which would only hide the reason for half a minute. */
  get facts(): ErrorFacts {
    const { message, code } = this
    return this.isFinal
      ? { status: 400, type: 'invalid_request_error', code, message }
      : { status: 502, type: 'api_error', code, message }
  }
}

/** Models think for as long as they like; the agent gives up when it has waited enough, and that ends the request. */
const NO_TIMEOUTS = { headersTimeout: 0, bodyTimeout: 0 }

/** A body that is known already. */
export async function* only(content: string | Buffer): AsyncGenerator<Buffer> {
  yield Buffer.from(content)
}

/** What a refusal says, and the answer as if nobody had read it. */
export async function readRefusal(
  answer: UpstreamAnswer,
): Promise<{ readonly text: string; readonly unread: UpstreamAnswer }> {
  const read: Buffer[] = []
  try {
    for await (const chunk of answer.body) read.push(chunk)
  } catch {
    // The status stands, whatever else the upstream wanted to say.
  }
  const refusal = Buffer.concat(read)
  return { text: refusal.toString('utf8', 0, MAX_ERROR_BODY_BYTES), unread: { ...answer, body: only(refusal) } }
}

function headersForBody(address: string, body: UpstreamRequest['body']): Readonly<Record<string, string>> {
  const { requestHeaders } = profileOf(address) ?? {}
  const said = requestHeaders && body ? parseJson(Buffer.from(body).toString('utf8')) : undefined
  return requestHeaders && isObject(said) ? requestHeaders(said) : {}
}

/** Sends requests over the outbound path. Redirects are not followed: the credentials belong to this address only. */
export function createSendUpstream(
  network: Pick<Network, 'dispatcherFor' | 'resolveProxy' | 'explainFailure'>,
  log: Pick<Logger, 'warn'>,
  onUnreachable: (error: unknown) => void = () => {},
): SendUpstream {
  return async (address, { reqId, method, headers, body, signal }) => {
    try {
      const { request } = await import('undici') // with the first request: it takes long to load
      const dispatcher = await network.dispatcherFor(address, NO_TIMEOUTS, signal)
      const sent = { ...headers, ...headersForBody(address, body) }
      const init = { dispatcher, method: method as 'POST', headers: sent, body, signal }
      const answer = await request(address, init)
      const { statusCode: status, headers: answered, body: stream } = answer
      // An aborted body reports that once more.
      stream.on('error', () => {})
      // Only refusals need it, and most requests are answered.
      const credentials = () => sentCredentials({ address, headers })
      const hideCredentials = (text: string) => credentials().hideIn(text)
      const shared = { status, hideCredentials, discard: () => stream.destroy() }
      if (status < 400) return { ...shared, headers: answered, body: stream }
      const { 'content-length': _, ...told } = answered
      return { ...shared, headers: told, body: credentials().hideInBody(stream) }
    } catch (error) {
      if (signal?.aborted) throw error
      const proxy = await network.resolveProxy(address).catch(() => null)
      const viaProxy = proxy === null ? undefined : redactProxy(proxy)
      const path = new URL(address).pathname
      log.warn('upstream request failed', { reqId, err: errorText(error), method, path, viaProxy })
      const explained = network.explainFailure(address, error)
      const { message, code } = describeUpstreamRequestFailure(explained, { viaOutboundProxy: proxy !== null })
      const failure = new UpstreamUnreachableError(message, code)
      // A final failure ends the turn and is told there.
      if (!failure.isFinal) onUnreachable(error)
      throw failure
    }
  }
}
