import { isRecord, type JsonRecord, parseJson, textOf } from '@marnu/maker-shared/records'
import { readBodyWithLimit } from '@marnu/model-bridges/shared/bodies'
import { timeLimit } from '../../foundation/timeLimit'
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

/** An error of the service in its own words. */
export function refusalOf({ status, body }: ServiceAnswer): Error {
  const { error, error_description: description, message } = body
  const words = textOf(description) ?? textOf(message) ?? textOf(error) ?? `HTTP ${status}`
  return error === 'invalid_grant' ? new LoginEndedError(words) : new Error(words)
}

/** The tokens of an answer in the usual form. A service that gives no new renewal means that the former one goes on. */
export function readTokens(answer: ServiceAnswer, now: number, former?: string): LoginTokens {
  const { access_token: token, refresh_token: next, expires_in: seconds } = answer.body
  const accessToken = textOf(token)
  if (answer.status >= 400 || !accessToken) throw refusalOf(answer)
  const refreshToken = textOf(next) ?? former
  return {
    access_token: accessToken,
    ...(refreshToken ? { refresh_token: refreshToken } : {}),
    ...(typeof seconds === 'number' && seconds > 0 ? { expires_at: now + seconds * 1000 } : {}),
  }
}
