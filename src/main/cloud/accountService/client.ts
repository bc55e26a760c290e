/*
 * Turns calls for signing in, refreshing, logging out and deleting into requests to one realm's
 * account service. Requests go through `#send`, which maps transport failures and refusals to
 * `AuthApiError`; `#ask` then checks the body against a schema, and `#post` adds the device id
 * before that. Two methods send nothing and just build addresses. Tokens come in as arguments and
 * go out in results, so the caller has to store them.
 */
import type { AccountRealm, LoginMethod, LoginProvider } from '@marnu/maker-shared/channels'
import { recordOf } from '@marnu/maker-shared/records'
import type * as z from 'zod'
import { AuthApiError } from '../../accounts'
import { askCloud, type CloudRequest, cloudAddress } from '../askCloud'
import { readErrorCode } from '../serverApi'
import {
  accountRefreshSchema,
  deletionChallengeSchema,
  discoverySchema,
  doneSchema,
  type Membership,
  membershipsSchema,
  type PassportSession,
  type PollAnswer,
  passportSchema,
  pollSchema,
  providersSchema,
  type ResourcePair,
  recogniseMethods,
  resourceSchema,
  type SsoDiscovery,
  ssoDiscoverySchema,
} from './answers'
import { retryAfterDeadline } from './retryAfter'

export interface AuthClientOptions {
  readonly baseUrl: string
  readonly region: AccountRealm
  readonly deviceId: string
  readonly clientType: 'desktop'
  readonly locale?: string
  readonly fetch: typeof globalThis.fetch
}

export interface AuthorizeRequest {
  readonly kind: 'social' | 'sso'
  readonly providerOrConnectionId: string
  readonly redirectUri: string
  readonly codeChallenge: string
  readonly state: string
}

/** A refusal that names when the server wants to be asked again. */
export class RetryLaterError extends AuthApiError {
  /**
   * Milliseconds since the epoch by this computer's clock; undefined when the answer named no
   * usable time.
   */
  readonly retryAt: number | undefined
  constructor(code: string, status: number, message: string, retryAt: number | undefined) {
    super(code, status, message)
    this.retryAt = retryAt
  }
}

/** The account service of one realm. It keeps nothing: any number of clients may exist. */
export class MarnuAuthClient {
  readonly region: AccountRealm
  readonly #options: AuthClientOptions

  constructor(options: AuthClientOptions) {
    this.#options = options
    this.region = options.region
  }

  async getProviders(signal?: AbortSignal): Promise<readonly LoginProvider[]> {
    return (await this.#ask(providersSchema, { path: '/api/auth/providers', signal })).providers
  }

  /** How the owner of this address can sign in. */
  async discover(email: string, signal?: AbortSignal): Promise<readonly LoginMethod[]> {
    // `URLSearchParams` escapes the address: a plus sign in it goes out as %2B and isn't read as a
    // space.
    const { methods } = await this.#ask(discoverySchema, {
      path: `/api/auth/discovery?${new URLSearchParams({ email })}`,
      signal,
    })
    // Null means that a known method was malformed, while an empty list means that none was known,
    // so the two are told apart here.
    const known = recogniseMethods(methods)
    if (!known) throw invalidResponse('Authentication server returned a malformed known login method')
    // An empty list from the service is a valid answer and is returned as such. Only a list like
    // [passkey], with one entry of which none is known, fails.
    if (methods.length && !known.length) {
      throw invalidResponse('Authentication server returned no recognized login methods')
    }
    return known
  }

  async discoverSsoOrg(org: string, signal?: AbortSignal): Promise<SsoDiscovery> {
    const found = await this.#ask(ssoDiscoverySchema, {
      path: `/api/auth/sso/discovery?${new URLSearchParams({ org })}`,
      signal,
    })
    // Checked before the connections are looked at: an answer for another realm must not count as
    // a find in this one, because the caller goes on with the region it is given.
    if (found.region !== this.region) {
      const text = `Queried ${this.region} auth deployment returned ${found.region}`
      throw new AuthApiError('REGION_MISMATCH', 0, text)
    }
    // The status 200 records that the service did answer and that the organisation merely has
    // nothing to sign in with.
    if (!found.connections.length) {
      throw new AuthApiError('ORG_SSO_NOT_FOUND', 200, 'Enterprise exists but has no SSO connection enabled')
    }
    return found
  }

  /** What the user's browser opens. */
  buildAuthorizeUrl(request: AuthorizeRequest): string {
    const { baseUrl, clientType, deviceId, locale } = this.#options
    const { kind, providerOrConnectionId, redirectUri, codeChallenge, state } = request
    // Encoding keeps the id within one segment of the path: 'a/b' becomes 'a%2Fb'. An id of '..'
    // passes through encoding unchanged, and `cloudAddress` throws on it.
    const address = cloudAddress(baseUrl, `/api/auth/${kind}/${encodeURIComponent(providerOrConnectionId)}/authorize`)
    // The service gets the hash of a verifier here, and `exchangeCode` later sends the verifier
    // itself. Both must stem from the same attempt, or the code can't be exchanged.
    address.search = new URLSearchParams({
      client_type: clientType,
      device_id: deviceId,
      redirect_uri: redirectUri,
      code_challenge: codeChallenge,
      code_challenge_method: 'S256',
      client_state: state,
      ...(locale && { ui_locale: locale }),
    }).toString()
    return address.href
  }

  /** Where the service keeps the answer of a browser that can't reach this computer. */
  hostedRedirectUri(): string {
    return cloudAddress(this.#options.baseUrl, '/auth/desktop/callback').href
  }

  /** The secret goes as a header: addresses are written down by servers. */
  pollDesktopAuthorization(pollSecret: string, signal?: AbortSignal): Promise<PollAnswer> {
    const headers = { 'x-poll-secret': pollSecret }
    // Asks once. 'pending' is an ordinary result and no error, so repeating the question is up to
    // the caller.
    return this.#ask(pollSchema, { path: '/api/auth/desktop/poll', headers, signal })
  }

  async requestCode(email: string, captchaToken: string | undefined, signal?: AbortSignal): Promise<void> {
    const body = { email, deviceId: this.#options.deviceId, ...(captchaToken && { captchaToken }) }
    // `doneSchema` accepts any object, including the empty one that `#send` makes of a 204.
    await this.#ask(doneSchema, { path: '/api/auth/code', method: 'POST', body, signal })
  }

  verifyCode(email: string, code: string, signal?: AbortSignal): Promise<PassportSession> {
    return this.#post(passportSchema, '/api/auth/code/verify', { email, code }, { signal })
  }

  exchangeCode(code: string, codeVerifier: string, signal?: AbortSignal): Promise<PassportSession> {
    return this.#post(passportSchema, '/api/auth/token', { code, codeVerifier }, { signal })
  }

  /** Signs in as one of the memberships. */
  openSession(accountToken: string, membershipId: string, signal?: AbortSignal): Promise<ResourcePair> {
    return this.#post(resourceSchema, '/api/auth/session', { membershipId }, { token: accountToken, signal })
  }

  /**
   * The result carries a refresh token of its own, which the caller has to keep in place of the
   * one passed in. There is no signal, so a caller can't cancel the request.
   */
  refreshResource(refreshToken: string): Promise<ResourcePair> {
    return this.#post(resourceSchema, '/api/auth/refresh', { kind: 'resource', refreshToken })
  }

  /**
   * Shares its path with `refreshResource`; `kind` in the body tells the service which sort of
   * token it gets. The answer holds new tokens but no memberships.
   */
  refreshAccount(refreshToken: string): Promise<z.infer<typeof accountRefreshSchema>> {
    return this.#post(accountRefreshSchema, '/api/auth/refresh', { kind: 'account', refreshToken })
  }

  async getAccountMemberships(accountToken: string): Promise<readonly Membership[]> {
    return (await this.#ask(membershipsSchema, { path: '/api/auth/memberships', token: accountToken })).memberships
  }

  async logoutAccount(accountToken: string): Promise<void> {
    const { deviceId } = this.#options
    // Goes straight to `#send`, so any status below 400 counts as success, whatever the body
    // holds.
    await this.#send({ path: '/api/auth/logout', method: 'POST', body: { deviceId }, token: accountToken })
  }

  requestAccountDeletionChallenge(accessToken: string): Promise<z.infer<typeof deletionChallengeSchema>> {
    return this.#post(deletionChallengeSchema, '/api/user/deletion-challenge', {}, { token: accessToken })
  }

  describeTransportFailure(error: unknown, signal: AbortSignal | undefined): AuthApiError {
    const { name } = error as Error
    if (name === 'AbortError' || name === 'TimeoutError') {
      // The name of the error doesn't tell who stopped the request, but the caller's own signal
      // does. If that is aborted, the user has cancelled; without a signal, or with one not
      // aborted, it counts as a timeout.
      return signal?.aborted
        ? new AuthApiError('USER_CANCELLED', 0, 'Authentication request was cancelled')
        : new AuthApiError('REQUEST_TIMEOUT', 0, 'Authentication request timed out')
    }
    return new AuthApiError('NETWORK_ERROR', 0, 'Authentication network request failed')
  }

  #post<T>(schema: z.ZodType<T>, path: string, body: object, more: Partial<CloudRequest> = {}): Promise<T> {
    const { deviceId } = this.#options
    // `more` is spread first, so it can add a token or a signal but can't replace the path, the
    // method or the body.
    return this.#ask(schema, { ...more, path, method: 'POST', body: { ...body, deviceId } })
  }

  async #ask<T>(schema: z.ZodType<T>, request: Omit<CloudRequest, 'baseUrl'>): Promise<T> {
    // `safeParse` doesn't throw; on a mismatch `data` is undefined. No schema used here yields
    // undefined for a valid answer, so the check below is enough.
    const { data } = schema.safeParse(await this.#send(request))
    if (data === undefined) throw invalidResponse('Authentication server returned an invalid response')
    return data
  }

  async #send(request: Omit<CloudRequest, 'baseUrl'>): Promise<unknown> {
    const { fetch, baseUrl } = this.#options
    // This catches just requests that got no answer. Refusals by status arrive as ordinary answers
    // and are handled below.
    const answer = await askCloud(fetch, { ...request, baseUrl }).catch((error) => {
      throw this.describeTransportFailure(error, request.signal)
    })
    // A 204 has no body. The empty object satisfies `doneSchema`, while a schema with required
    // fields still rejects it as an invalid response.
    if (answer.status === 204) return {}
    if (answer.status < 400) return answer.body
    const code = readErrorCode(recordOf(answer.body).code)
    // Without a code of the service it was a proxy or a login page of the network that answered.
    throw new RetryLaterError(
      code ?? 'AUTH_SERVICE_UNAVAILABLE',
      answer.status,
      `Authentication server refused the request (${code ?? answer.status})`,
      retryAfterDeadline(answer.headers),
    )
  }
}

/**
 * The status is 200 because an answer did arrive and merely couldn't be used.
 */
const invalidResponse = (text: string) => new AuthApiError('INVALID_RESPONSE', 200, text)
