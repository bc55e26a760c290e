import { isRecord, type JsonRecord, parseJson, textOf } from '@marnu/maker-shared/records'
import { readBodyWithLimit } from '@marnu/model-bridges/shared/bodies'
import { timeLimit } from '../../foundation/timeLimit'
import { claimsOf } from '../../foundation/tokenClaims'
import type { LoginTokens, LoginTools } from './types'

/** Nobody signs in for longer. */
export const LOGIN_LIMIT_MS = 15 * 60_000
const TIMEOUT_MS = 30_000
const MAX_ANSWER_BYTES = 256 * 1024

export interface ServiceAnswer {
  readonly status: number
  readonly body: JsonRecord
}

/** One request of a login. Redirects are refused: what is sent belongs to this address only. */
export async function askService(
  { fetch }: Pick<LoginTools, 'fetch'>,
  address: string,
  init: RequestInit,
  signal?: AbortSignal,
): Promise<ServiceAnswer> {
  const limit = timeLimit(TIMEOUT_MS)
  const response = await fetch(address, {
    ...init,
    headers: { accept: 'application/json', ...init.headers },
    redirect: 'error',
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  })
  const { host } = new URL(address)
  const text = await readBodyWithLimit(response.body, MAX_ANSWER_BYTES, `the answer of ${host} is too long`)
  const body = parseJson(text)
  if (isRecord(body)) return { status: response.status, body }
  throw new Error(`${host} gave no answer that can be read (HTTP ${response.status})`)
}

export const postForm = (
  tools: Pick<LoginTools, 'fetch'>,
  address: string,
  fields: Readonly<Record<string, string>>,
  { signal, headers = {} }: { readonly signal?: AbortSignal; readonly headers?: Readonly<Record<string, string>> } = {},
): Promise<ServiceAnswer> =>
  askService(tools, address, { method: 'POST', headers, body: new URLSearchParams(fields) }, signal)

/** The login is over: only the user can begin a new one. */
export class LoginEndedError extends Error {}

/** The service takes this token no more. It may still give another one. */
export class RefusedTokenError extends Error {
  readonly body: string

  constructor(message: string, body: string) {
    super(message)
    this.body = body
  }
}

/** An error of the service in its own words. */
export function refusalOf({ status, body }: ServiceAnswer): Error {
  const { error, error_description: description, message } = body
  const words = textOf(description) ?? textOf(message) ?? textOf(error) ?? `HTTP ${status}`
  return error === 'invalid_grant' ? new LoginEndedError(words) : new Error(words)
}

interface Former {
  /** A service that gives no new one means that it goes on. */
  readonly refreshToken?: string | undefined
  /** How long a token lasts whose service doesn't say it; without this, for good. */
  readonly usualLifeMs?: number | undefined
}

/** The tokens of an answer as they are stored. */
export function blobFromTokenResponse(answer: ServiceAnswer, now: number, former: Former = {}): LoginTokens {
  const { access_token: token, refresh_token: next, id_token: proof, expires_in: seconds } = answer.body
  const accessToken = textOf(token)
  if (answer.status >= 400 || !accessToken) throw refusalOf(answer)
  const refreshToken = textOf(next) ?? former.refreshToken
  const lifeMs = typeof seconds === 'number' && seconds > 0 ? seconds * 1000 : former.usualLifeMs
  const { email, name } = claimsOf(proof)
  const [identity, scope] = [textOf(email) ?? textOf(name), textOf(answer.body.scope)]
  return {
    access_token: accessToken,
    ...(refreshToken ? { refresh_token: refreshToken } : {}),
    ...(lifeMs ? { expires_at: now + lifeMs } : {}),
    obtained_at: now,
    ...(scope ? { scope } : {}),
    ...(identity ? { identity } : {}),
  }
}
