import { isRecord, type JsonRecord, parseJson, textOf } from '@marnu/maker-shared/records'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { readBoundedText } from '../../foundation/boundedText'
import { MAX_TOLD_CHARS } from './limits'

/** Nothing comes of the order. The message is for the agent. */
export class MediaFailure extends Error {
  override readonly name: string = 'MediaFailure'
  readonly code: string
  /** Why, in the words of the service, for the user. */
  readonly told: string

  /** "LOGIN_REFUSED": the service takes the key or login no more. "OUTCOME_UNKNOWN": it may have been made. */
  constructor(message: string, { code = 'REFUSED', told = message } = {}) {
    super(message)
    this.code = code
    this.told = told
  }
}

/** A service that speaks OpenAI's protocol for pictures, or one much like it, has sent no picture. */
export class GatewayImageError extends MediaFailure {
  override readonly name = 'GatewayImageError'
  readonly status: number
  readonly body: string

  constructor(about: ImageService & { readonly status: number; readonly told: string; readonly body: string }) {
    const { status, model, brand, told, body } = about
    super(`${brand} (${model}, HTTP ${status}): ${told}`, { told, code: codeOf(status) })
    this.status = status
    this.body = body
  }
}

export function codeOf(status: number): string {
  if (status === 401) return 'LOGIN_REFUSED'
  return LOST_ANSWERS.includes(status) ? 'OUTCOME_UNKNOWN' : 'REFUSED'
}

/** Somebody between has given up: the model may be at work all the same. */
export const LOST_ANSWERS: readonly number[] = [408, 502, 504, 524]

/** Nobody has got the order. After every other fault of the network somebody may have. */
export const NEVER_SENT: readonly string[] = [
  ...['ECONNREFUSED', 'ENOTFOUND', 'EAI_AGAIN', 'ENETUNREACH', 'EHOSTUNREACH', 'UND_ERR_CONNECT_TIMEOUT'],
]

/** `fetch` tells the fault of the network as the cause of its own. */
export const causeOf = (error: unknown): unknown => (error instanceof Error && error.cause) || error

export const CUT_OFF =
  'The answer of the service was lost, since the connection broke off or Marnu ended. It may have been made, and charged. Ask the user before you order it again.'

export interface ImageService {
  readonly model: string
  /** What the user calls the service. */
  readonly brand: string
}

/** One of the pictures, as its bytes or as an address. */
export interface ImageEntry extends JsonRecord {
  readonly b64_json?: unknown
  readonly url?: unknown
}

/** The words of a service about what went wrong; undefined where it says nothing. */
export function toldReason(body: unknown): string | undefined {
  const record = isRecord(body) ? body : {}
  const { error, message, detail } = record
  const said = textOf(isRecord(error) ? error.message : error) ?? textOf(message) ?? textOf(detail)
  return said && shortWords(said)
}

/** Some services repeat the key that they refuse. */
export const shortWords = (text: string): string => redactSensitiveText(text.trim()).slice(0, MAX_TOLD_CHARS)

/** The answer with its pictures. All else is a `GatewayImageError`, also where the service calls it a success. */
export async function parseResponse(
  response: Response,
  service: ImageService,
  limit?: number,
): Promise<{ readonly data: readonly [ImageEntry, ...ImageEntry[]]; readonly output_format?: string }> {
  const { status, ok } = response
  const body = await readResponseText(response, service, limit)
  const fail = (told: string): never => {
    throw new GatewayImageError({ ...service, status, told, body })
  }
  const answer = parseJson(body)
  if (answer === undefined) return fail(`non-JSON response: ${shortWords(body.slice(0, 200))}`)
  const { data, output_format: format } = isRecord(answer) ? answer : {}
  if (!ok) return fail(toldReason(answer) ?? `${service.brand} HTTP ${status}`)
  const [first, ...others] = Array.isArray(data) ? data.filter(isRecord) : []
  if (!first) return fail(toldReason(answer) ?? 'response missing data[]')
  return { data: [first, ...others], ...(typeof format === 'string' && { output_format: format }) }
}

export async function readResponseText(response: Response, service: ImageService, limit?: number): Promise<string> {
  if (limit === undefined) return response.text()
  const told = `response exceeds ${limit} byte limit`
  const tooLong = () => new GatewayImageError({ ...service, status: response.status, told, body: '' })
  return readBoundedText(response, limit, tooLong)
}
