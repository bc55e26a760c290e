import { recordOf } from '@marnu/maker-shared/records'
import { errorCode } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import { askCloud, type CloudAnswer, type CloudRequest } from './askCloud'

/** A service of the cloud has refused a request, or has not answered. */
export class ServerApiError extends Error {
  override readonly name = 'ServerApiError'
  readonly code: string
  /** The HTTP status, or 0 when no answer came. */
  readonly statusCode: number
  constructor(code: string, statusCode: number, message: string) {
    super(message)
    this.code = code
    this.statusCode = statusCode
  }
}

export interface ServerApiOptions extends Omit<CloudRequest, 'path' | 'baseUrl' | 'token'> {
  /** A function is read when the request is sent: the account can have moved to another realm. */
  readonly baseUrl: string | (() => string)
  /** Left out, it is the token of whoever is signed in; null sends none. */
  readonly token?: string | null
  /** Names the request in the log in place of its path. */
  readonly logLabel?: string
  readonly skipAutoRefresh?: boolean
  readonly skipSessionInvalidation?: boolean
  /** Keeps what the service says to itself, for answers that may repeat something confidential. */
  readonly redactErrorDetails?: boolean
  /** Codes that are passed on all the same. */
  readonly allowedRedactedErrorCodes?: readonly string[]
}

export type ServerApiFetch = (path: string, options: ServerApiOptions) => Promise<unknown>

/** The token of one sign-in. */
export interface AccessToken {
  readonly value: string
  /**
   * A newer one, once the one refresh that is under way has ended. Null when there is none, also because somebody else
   * has signed in: a request is never repeated in another one's name.
   */
  renew(): Promise<string | null>
}

export interface AccessTokens {
  current(): AccessToken | null
  /** The same, where a sign-in is restored and its first token still on the way, once that is here. */
  ready(): Promise<AccessToken | null>
  /** The service knows this account no more. */
  invalidate(reason: string): void
}

/** How the app's subsystems ask the cloud's services. */
export function createServerApi({
  fetch,
  tokens,
  log,
}: {
  readonly fetch: typeof globalThis.fetch
  readonly tokens: AccessTokens
  readonly log: Logger
}): ServerApiFetch {
  return async (path, options) => {
    const label = options.logLabel ?? path.replace(/\?.*/s, '')
    const send = async (token: string | null): Promise<CloudAnswer> => {
      const baseUrl = addressOf(options.baseUrl)
      if (!baseUrl) throw new ServerApiError('SERVICE_NOT_OFFERED', 0, `${label}: the service has no address`)
      try {
        return await askCloud(fetch, { ...options, path, baseUrl, token })
      } catch (error) {
        const isLate = (error as Error).name === 'TimeoutError'
        log.warn('cloud request failed', { label, code: errorCode((error as Error).cause ?? error), isLate })
        throw new ServerApiError(isLate ? 'REQUEST_TIMEOUT' : 'NETWORK_ERROR', 0, `${label}: no answer`)
      }
    }
    const own = options.token === undefined ? await tokens.ready() : tokens.current()
    const token = options.token === undefined ? (own?.value ?? null) : options.token
    let answer = await send(token)
    if (answer.status === 401 && own && token === own.value && !options.skipAutoRefresh) {
      const renewed = await own.renew()
      if (renewed) answer = await send(renewed)
    }
    if (answer.status < 400 && answer.body !== undefined) return answer.body
    if (answer.status === 204) return undefined
    const error = refusalOf(answer, label, options)
    log.warn('cloud request refused', { label, status: answer.status, code: error.code })
    const isOwn = own && token === own.value && tokens.current()?.value === token
    if (error.code === 'ACCOUNT_UNAVAILABLE' && isOwn && !options.skipSessionInvalidation) {
      tokens.invalidate('account-unavailable')
    }
    throw error
  }
}

/** Empty also while the addresses of the account's realm are not known yet. */
function addressOf(baseUrl: ServerApiOptions['baseUrl']): string {
  try {
    return typeof baseUrl === 'string' ? baseUrl : baseUrl()
  } catch {
    return ''
  }
}

function refusalOf(answer: CloudAnswer, label: string, options: ServerApiOptions): ServerApiError {
  const { status } = answer
  if (status < 400) return new ServerApiError('INVALID_RESPONSE', status, `${label}: the answer can't be read`)
  const { code, message } = recordOf(answer.body)
  const known = readErrorCode(code)
  const mayTell = !options.redactErrorDetails || options.allowedRedactedErrorCodes?.includes(known ?? '')
  return new ServerApiError(
    (mayTell && known) || `HTTP_${status}`,
    status,
    (mayTell && typeof message === 'string' && message.slice(0, 500)) || `${label}: HTTP ${status}`,
  )
}

/** Codes are words of ours; anything else that a service puts there is none. */
export const readErrorCode = (value: unknown): string | undefined =>
  typeof value === 'string' && /^[A-Z][A-Z0-9_]{1,63}$/.test(value) ? value : undefined
