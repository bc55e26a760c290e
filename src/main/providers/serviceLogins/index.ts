import { setTimeout as sleep } from 'node:timers/promises'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { CatalogProvider, ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { hostMatches, parseProviderUrl } from '@marnu/model-providers/addresses'
import type { Accounts, HeaderMap } from '../../accounts/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { requireEncryption } from '../providerCredentials'
import type { LoginProgram, ProviderLogin } from '../types'
import { LoginEndedError } from './loginRequests'
import { loginServices } from './loginServices'
import type { LoginTokens, LoginTools } from './types'

/** A token is renewed a little before it ends, so that no request is on its way with one that has ended. */
const RENEWAL_LEAD_MS = 60_000

export interface ServiceLoginsOptions extends Pick<LoginTools, 'fetch' | 'openPage' | 'now'> {
  readonly env: Readonly<Record<string, string | undefined>>
  readonly accounts: Pick<Accounts, 'activeOwnerScopeKey' | 'isOwnerScopeCurrent' | 'secrets'>
  /** Connects the provider that the user has signed in to, unless it is there already. */
  readonly connect: (providerId: string, login: ConnectedLogin) => Promise<void>
  /** The service takes the login no more. */
  readonly onEnded: (providerId: string) => void
  readonly wait?: LoginTools['wait']
  readonly log: Logger
}

export interface ConnectedLogin {
  /** A key of the usual kind came of it. */
  readonly key?: string
  readonly headers: HeaderMap
  /** Where this login's models are, when that isn't the preset's address. */
  readonly address: string | undefined
}

export interface ServiceLogins {
  /** Whether the user can sign in there. */
  has(providerId: string): boolean
  isOffered(preset: ProviderPreset): boolean
  program(providerId: string): LoginProgram | null
  /** Null for a provider that is used in another way. */
  login(provider: CatalogProvider): ProviderLogin | null
}

/** The logins that the app itself keeps, in the secret store of their owner. */
export function createServiceLogins(options: ServiceLoginsOptions): ServiceLogins {
  const { env, accounts, connect, onEnded, log } = options
  const { genericOAuthSecretIo: store } = accounts.secrets
  const services = loginServices(env)
  const tools: LoginTools = { ...options, wait: options.wait ?? ((ms, signal) => sleep(ms, undefined, { signal })) }
  /** A second renewal would spoil the first: most services take each refresh token once. */
  const renewals = new Map<string, Promise<LoginTokens | null>>()

  function read(providerId: string): LoginTokens | null {
    try {
      return parseTokens(store.readStrict(providerId))
    } catch (error) {
      log.warn('a login can not be read', { providerId, error: errorText(error) })
      return null
    }
  }

  function write(providerId: string, tokens: LoginTokens): void {
    if (!store.write(providerId, JSON.stringify(tokens))) throwIpcError('INTERNAL', 'the login could not be stored')
  }

  /** What is asked is answered to the owner of this moment only. */
  function captureOwner() {
    const scope = accounts.activeOwnerScopeKey()
    return () => {
      if (!accounts.isOwnerScopeCurrent(scope)) throwIpcError('PRECONDITION_FAILED', 'the data owner changed')
    }
  }

  /** Null when only the user can begin a new login; fails when a later try may do. */
  async function renew(providerId: string, tokens: LoginTokens): Promise<LoginTokens | null> {
    const { renew: ask } = services.get(providerId) ?? {}
    if (!ask || !tokens.refresh_token) return null
    const assertOwner = captureOwner()
    try {
      const next = await ask(tokens.refresh_token, tools)
      assertOwner()
      // The user may have signed out, or in again, meanwhile.
      if (read(providerId)?.refresh_token !== tokens.refresh_token) return read(providerId)
      write(providerId, next)
      return next
    } catch (error) {
      log.warn('a login could not be renewed', { providerId, error: errorText(error) })
      if (!(error instanceof LoginEndedError)) {
        // The agent shows this, and the service's own words may repeat what it was sent.
        throw new Error(`the login of '${providerId}' could not be renewed for the moment`)
      }
      onEnded(providerId)
      return null
    }
  }

  async function currentTokens(providerId: string): Promise<LoginTokens | null> {
    const tokens = read(providerId)
    const left = (tokens?.expires_at ?? Number.POSITIVE_INFINITY) - options.now()
    if (!tokens || left > RENEWAL_LEAD_MS) return tokens
    const key = `${accounts.activeOwnerScopeKey()}\n${providerId}`
    const renewal = renewals.get(key) ?? renew(providerId, tokens).finally(() => renewals.delete(key))
    renewals.set(key, renewal)
    if (left <= 0) return renewal
    return (await renewal.catch(() => null)) ?? tokens
  }

  const headersOf = (providerId: string, { access_token: token }: LoginTokens): HeaderMap => ({
    ...services.get(providerId)?.headers,
    authorization: `Bearer ${token}`,
  })

  return {
    has: (providerId) => services.has(providerId),
    isOffered: ({ id, auth }) => auth?.method !== 'oauth' || services.has(id),
    program(providerId) {
      const service = services.get(providerId)
      if (!service) return null
      return {
        async signIn(watch) {
          requireEncryption(accounts.secrets)
          const assertOwner = captureOwner()
          const tokens = await service.signIn(watch, tools)
          watch.signal.throwIfAborted()
          assertOwner()
          const login = { headers: headersOf(providerId, tokens), address: service.addressFor?.(tokens) }
          if (service.givesKey) return connect(providerId, { ...login, key: tokens.access_token })
          const before = read(providerId)
          write(providerId, tokens)
          try {
            await connect(providerId, login)
          } catch (error) {
            assertOwner()
            if (before) write(providerId, before)
            else store.remove(providerId)
            throw error
          }
        },
        signOut: async () => store.remove(providerId),
        ...(service.readUsage && {
          async readUsage() {
            const tokens = await currentTokens(providerId)
            return (tokens && (await service.readUsage?.(headersOf(providerId, tokens), tools))) ?? null
          },
        }),
      }
    },
    login({ id, auth, routing }) {
      const service = services.get(id)
      if (auth.method !== 'oauth' || !service || service.givesKey) return null
      return {
        isLoggedIn: () => read(id) !== null,
        async readHeaders(agent) {
          const { upstream = '', modelsUrl = upstream } = routing[agent] ?? {}
          // The user may have changed the address: nobody else gets the login.
          if (![upstream, modelsUrl].every((address) => isWithin(address, service.domains))) return null
          const tokens = await currentTokens(id)
          return tokens && headersOf(id, tokens)
        },
      }
    },
  }
}

function isWithin(address: string, domains: readonly string[]): boolean {
  const url = parseProviderUrl(address)
  return url?.protocol === 'https:' && domains.some((domain) => hostMatches(url.hostname, domain))
}

function parseTokens(text: string | null): LoginTokens | null {
  const { access_token, refresh_token, expires_at } = parseJsonRecord(text) ?? {}
  const accessToken = textOf(access_token)
  const refreshToken = textOf(refresh_token)
  if (!accessToken) return null
  return {
    access_token: accessToken,
    ...(refreshToken ? { refresh_token: refreshToken } : {}),
    ...(typeof expires_at === 'number' ? { expires_at } : {}),
  }
}
