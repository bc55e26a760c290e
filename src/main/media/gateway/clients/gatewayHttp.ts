/*
 * Sends requests to the gateway and turns its answers into parsed JSON or a `GatewayHttpError`.
 * `askGateway` builds the request and hands the response to `parseJsonResponse`, which reads it up
 * to a size limit and judges it. Callers therefore get a body only from a successful status.
 */
import { parseJson, recordOf, textOf } from '@marnu/maker-shared/records'
import { timeLimit } from '../../../foundation/timeLimit'
import type { Logger } from '../../../foundation/types'
import { shortWords } from '../../generation/answers'
import { readBoundedResponse } from '../invocations/answers'
import { MAX_STATUS_BYTES, POLL_TIMEOUT_MS } from '../limits'

/** The gateway has refused a request, or answered with something else than JSON. */
export class GatewayHttpError extends Error {
  override readonly name = 'GatewayHttpError'
  readonly status: number
  readonly body: unknown
  constructor(message: string, status: number, body: unknown) {
    super(message)
    this.status = status
    this.body = body
  }
}

export async function parseJsonResponse(response: Response, logger: Logger): Promise<unknown> {
  const { status, ok } = response
  const text = (await readBoundedResponse(response, MAX_STATUS_BYTES)).toString('utf8')
  const body = parseJson(text)
  // JSON has no undefined, so this means that the text couldn't be parsed. It fails even with
  // status 200, and the error then carries the raw text as its body.
  if (body === undefined) {
    const told = `non-JSON response (HTTP ${status}): ${shortWords(text.slice(0, 200))}`
    logger.warn(`[pelim-gateway] ${told}`)
    // The log reads `non-JSON response (HTTP 502): …`, the error `returned non-JSON (HTTP 502):
    // …`.
    throw new GatewayHttpError(`Pelim Gateway returned ${told.replace(' response', '')}`, status, text)
  }
  if (ok) return body
  const { error, detail } = recordOf(body)
  // The message within `error` goes before `detail`; without either only the status is told. The
  // whole body stays on the error.
  const said = textOf(recordOf(error).message) ?? textOf(detail)
  throw new GatewayHttpError(said ? shortWords(said) : `Pelim Gateway HTTP ${status}`, status, body)
}

export interface GatewayClientOptions {
  /** Without a version: each path says its own. */
  readonly baseUrl: string
  /** In the name of the account. */
  readonly fetch: typeof globalThis.fetch
  readonly logger: Logger
}

/** Sends JSON to a fixed path of the gateway, and reads its answer. */
export async function askGateway(
  { baseUrl, fetch, logger }: GatewayClientOptions,
  path: string,
  {
    body,
    headers,
    signal,
  }: {
    readonly body?: unknown
    readonly headers?: Readonly<Record<string, string>>
    readonly signal: AbortSignal
  },
): Promise<unknown> {
  // The body alone decides the method: undefined makes a GET, while null would be posted as JSON.
  // The request ends at the caller's abort or the time limit, whichever comes first.
  const response = await fetch(baseUrl + path, {
    method: body === undefined ? 'GET' : 'POST',
    signal: AbortSignal.any([signal, timeLimit(POLL_TIMEOUT_MS)]),
    headers: {
      ...headers,
      ...(body !== undefined && { 'content-type': 'application/json' }),
    },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  })
  return parseJsonResponse(response, logger)
}
