import type { CustomProviderModel, SubscriptionAccount } from '@marnu/maker-shared/channels/providers'
import type { CatalogProvider, ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import { hostMatches, parseProviderUrl } from '@marnu/model-providers/addresses'
import type { Accounts, HeaderMap } from '../../accounts/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { requireEncryption } from '../providerCredentials'
import type { LoginProgram, LoginWatch, ProviderLogin } from '../types'
import { RefusedTokenError } from './loginRequests'
import { loginServices } from './loginServices'
import { createLoginTokens } from './loginTokens'
import { createModelFiles } from './modelFiles'
import { waitForDevicePoll } from './polling'
import type { LoginService, LoginTokens, LoginTools } from './types'

export interface ServiceLoginsOptions extends Pick<LoginTools, 'fetch' | 'openPage' | 'now'> {
  readonly env: Readonly<Record<string, string | undefined>>
  readonly accounts: Pick<
    Accounts,
    'activeOwnerScopeKey' | 'isOwnerScopeCurrent' | 'ownerScopedUserDataPath' | 'secrets'
  >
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
  /** They can also do it with a code, on any device. */
  hasCode(providerId: string): boolean
  isOffered(preset: ProviderPreset): boolean
  program(providerId: string): LoginProgram | null
  /** Null for a provider that is used in another way. */
  login(provider: CatalogProvider): ProviderLogin | null
  /** Whose login it is, as far as the service says. */
  accountOf(providerId: string): SubscriptionAccount | undefined
  /** The service has refused this token. Another one takes its place where that can be, without a word to the user. */
  replaceToken(providerId: string, refused: string): Promise<void>
  /**
   * Takes away the login and what it was offered. The answer brings it back, and answers false where that can't be: for
   * another owner, and after a new login.
   */
  removeSubscriptionAccountCredentialsReversibly(providerId: string): () => boolean
}

/** The logins that the app itself keeps, in the secret store of their owner. */
export function createServiceLogins(options: ServiceLoginsOptions): ServiceLogins {
  const { env, accounts, connect, onEnded, log } = options
  const { genericOAuthSecretIo: store } = accounts.secrets
  const services = loginServices(env)
  const tools: LoginTools = { ...options, wait: options.wait ?? waitForDevicePoll }
  const tokens = createLoginTokens({ accounts, services, tools, onEnded, log })
  const modelFiles = createModelFiles(accounts, log)
  const listings = new Map<string, Promise<readonly CustomProviderModel[] | null>>()

  const headersOf = (providerId: string, { access_token: token }: LoginTokens): HeaderMap => ({
    ...services.get(providerId)?.headers,
    authorization: `Bearer ${token}`,
  })

  async function signIn(providerId: string, service: LoginService, begin: LoginService['signIn'], watch: LoginWatch) {
    requireEncryption(accounts.secrets)
    const assertOwner = tokens.captureOwner()
    const found = await begin(watch, tools)
    watch.signal.throwIfAborted()
    assertOwner()
    const login = { headers: headersOf(providerId, found), address: service.addressFor?.(found) }
    if (service.givesKey) return connect(providerId, { ...login, key: found.access_token })
    const before = tokens.read(providerId)
    tokens.write(providerId, found)
    try {
      await connect(providerId, login)
    } catch (error) {
      assertOwner()
      if (before) tokens.write(providerId, before)
      else store.remove(providerId)
      throw error
    }
  }

  /** Asks the service, and keeps its answer. Whoever asks meanwhile, with the same token, gets the same. */
  async function listModels(providerId: string, ask: NonNullable<LoginService['listModels']>) {
    const found = await tokens.current(providerId)
    if (!found) return null
    const { access_token: token } = found
    const scope = accounts.activeOwnerScopeKey()
    const isCurrent = () => accounts.isOwnerScopeCurrent(scope) && tokens.read(providerId)?.access_token === token
    const fetchThem = async () => {
      try {
        const models = await ask(headersOf(providerId, found), tools, isCurrent)
        if (models) modelFiles.write(providerId, models)
        return models
      } catch (error) {
        log.info('the account tells no models', { providerId, error: errorText(error) })
        if (error instanceof RefusedTokenError) await tokens.replace(providerId, token)
        throw error
      }
    }
    const key = `${scope}\n${token}`
    const listing = listings.get(key) ?? fetchThem().finally(() => listings.delete(key))
    listings.set(key, listing)
    return listing
  }

  function removeReversibly(providerId: string): () => boolean {
    const scope = accounts.activeOwnerScopeKey()
    const before = readStored(providerId)
    try {
      store.remove(providerId)
    } catch (cause) {
      throw new Error('Failed to remove account credentials', { cause })
    }
    modelFiles.clear(providerId)
    return () => {
      if (before === undefined || !accounts.isOwnerScopeCurrent(scope) || readStored(providerId) !== null) return false
      return before === null || store.write(providerId, before)
    }
  }

  /** Undefined for one that can't be read: it can go, and never comes back. */
  function readStored(providerId: string): string | null | undefined {
    try {
      return store.readStrict(providerId)
    } catch {
      return undefined
    }
  }

  return {
    has: (providerId) => services.has(providerId),
    hasCode: (providerId) => services.get(providerId)?.signInWithCode !== undefined,
    isOffered: ({ id, auth }) => auth?.method !== 'oauth' || services.has(id),
    program(providerId) {
      const service = services.get(providerId)
      if (!service) return null
      const { signInWithCode, readUsage } = service
      return {
        signIn: (watch) => signIn(providerId, service, service.signIn, watch),
        ...(signInWithCode && { signInWithCode: (watch) => signIn(providerId, service, signInWithCode, watch) }),
        signOut: async () => void removeReversibly(providerId),
        ...(readUsage && {
          async readUsage() {
            const found = await tokens.current(providerId)
            return found && readUsage(headersOf(providerId, found), tools)
          },
        }),
      }
    },
    login({ id, auth, routing }) {
      const service = services.get(id)
      if (auth.method !== 'oauth' || !service || service.givesKey) return null
      const { listModels: ask } = service
      return {
        isLoggedIn: () => tokens.read(id) !== null,
        async readHeaders(agent) {
          const { upstream = '', modelsUrl = upstream } = routing[agent] ?? {}
          // The user may have changed the address: nobody else gets the login.
          if (![upstream, modelsUrl].every((address) => isWithin(address, service.domains))) return null
          const found = await tokens.current(id)
          return found && headersOf(id, found)
        },
        ...(ask && {
          listModels: () => listModels(id, ask),
          readKnownModels: () => (tokens.read(id) ? modelFiles.read(id) : null),
        }),
      }
    },
    accountOf(providerId) {
      const { identity } = (services.has(providerId) && tokens.read(providerId)) || {}
      return identity ? { email: identity } : undefined
    },
    replaceToken: (providerId, refused) =>
      tokens
        .replace(providerId, refused)
        .catch((error) => log.info('a refused token stays for now', { providerId, error: errorText(error) })),
    removeSubscriptionAccountCredentialsReversibly: removeReversibly,
  }
}

function isWithin(address: string, domains: readonly string[]): boolean {
  const url = parseProviderUrl(address)
  return url?.protocol === 'https:' && domains.some((domain) => hostMatches(url.hostname, domain))
}
