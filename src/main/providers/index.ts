import os from 'node:os'
import { isDeepStrictEqual } from 'node:util'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { providerChannels, type SubscriptionAccount } from '@marnu/maker-shared/channels/providers'
import { createHook } from '@marnu/maker-shared/hook'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { isProviderDisabled } from '@marnu/model-providers/disableOverrides'
import { resolveConfiguredContextWindow } from '@marnu/model-providers/modelDescriptors'
import type { Accounts } from '../accounts/types'
import { errorText } from '../foundation/errorCode'
import { Listeners } from '../foundation/listeners'
import { createLogger } from '../foundation/logger'
import type { Network } from '../foundation/network'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import type { LocalDb } from '../localDb'
import { createAccountProviders } from './accountProviders'
import { createBuiltinApiKeys } from './builtinApiKeys'
import { createModelCatalogStore, type ModelCatalogStoreOptions } from './catalog'
import { createContextLimits } from './contextLimits'
import { createCustomProviders } from './customProviders'
import type { ReadApiKey } from './endpoints'
import { createProviderGroups } from './groups'
import { createLoginBindings } from './loginBindings'
import { createModelRefresh, forgetLoginModels, takeKnownModels } from './modelRefresh'
import { createNativeLogins } from './nativeLogins'
import { type ProbeRequest, runModelListFetch } from './probe'
import { createProgramLogins } from './programLogins'
import { createProviderCredentials, hasCustomProviderCredential } from './providerCredentials'
import { registerProviderRequests } from './providerRequests'
import { listProviderViews } from './providerViews'
import { createRefusedLogins } from './refusedLogins'
import { createRouteMutations } from './routeMutations'
import { createRunningAnswers } from './runningAnswers'
import { createServiceLogins } from './serviceLogins'
import { createSubscriptionUsages } from './subscriptionUsage'
import type { AccountService, AnswerElsewhere, LoginProgram, Providers } from './types'
import { createUpstreamProblems } from './upstreamProblems'
import { createAuxiliaryModelSettings } from './utilityModel/utilityModelSettings'

export type * from './catalog/types'
export type { CustomProviders } from './customProviders'
export type { ComputerLine, ProviderGroups, ServedRequest } from './groups'
export { detectChatgptBridgeAuthInvalidationReason } from './loginInvalidation'
export { providerRequestHeaders } from './requestHeaders'
export type * from './types'
export type * from './utilityModel/types'

export interface ProvidersOptions {
  readonly userDataDir: string
  readonly accounts: Accounts
  readonly captureOwner: CaptureOwner
  readonly localDb: Pick<LocalDb, 'getCurrentDbClientSnapshot'>
  readonly network: Pick<Network, 'fetch' | 'getClientEndpoint'>
  readonly router: Pick<Router, 'serve' | 'serveLater' | 'push'>
  /** Shows a page in the user's browser. */
  readonly openPage: (address: string) => Promise<unknown>
  readonly env?: Readonly<Record<string, string | undefined>>
  /** Where the agents keep their own logins. */
  readonly homeDir?: string
  readonly platform?: NodeJS.Platform
  readonly now?: () => number
  readonly shipped?: ModelCatalogStoreOptions['shipped']
}

export function createProviders(options: ProvidersOptions): Providers {
  const { userDataDir, accounts, captureOwner, localDb, network, router, env = process.env, now = Date.now } = options
  const { homeDir = os.homedir(), platform = process.platform } = options
  const { secrets } = accounts
  const log = createLogger('providers')
  const catalog = createModelCatalogStore({
    userDataDir,
    accounts,
    network,
    env,
    now,
    ...(options.shipped && { shipped: options.shipped }),
  })
  const refusedLogins = createRefusedLogins((providerId, agent) => {
    const provider = findProvider(providerId)
    return provider ? readKey(provider, agent) : null
  }, notifyChanged)
  const upstreamProblems = createUpstreamProblems(notifyChanged, now)
  const mutations = createRouteMutations(refusedLogins.forget)
  const credentials = createProviderCredentials(secrets, log)
  const contextLimits = createContextLimits(accounts, log)
  const loginPrograms = createHook<(providerId: string) => LoginProgram | null>(() => null)
  const localServers = createHook<Providers['startServer']>(async () => undefined)
  const accountService = createHook<() => AccountService | null>(() => null)
  const answerElsewhere = createHook<AnswerElsewhere>(async () => {
    throw new Error('nobody answers for others yet')
  })
  const accountProviders = createAccountProviders({
    ...{ accounts, file: 'account-providers.json', setProviders: catalog.setAccountProviders, log },
  })
  const sharedProviders = createAccountProviders({
    ...{ accounts, file: 'shared-providers.json', setProviders: catalog.setSharedProviders, log },
  })
  const canRenewCodexLogin = () => loginPrograms.call('openai')?.renew !== undefined
  const signedIn = new Map<string, SubscriptionAccount | null>()
  const askedCodexAccount = () => signedIn.get('openai')
  const nativeLogins = createNativeLogins({ homeDir, env, platform, now, canRenewCodexLogin, askedCodexAccount })
  const loginBindings = createLoginBindings({ userDataDir, accounts, log })
  const probeTools = { fetch: network.fetch, log }
  const listeners = new Listeners<[]>('providers', log)
  const removals = new Listeners<[providerId: string]>('removed providers', log)
  const runningAnswers = createRunningAnswers()
  const smallModels = createAuxiliaryModelSettings(accounts.ownSettingsDir)

  const readKey: ReadApiKey = ({ id, source }, agent) =>
    source === 'builtin' ? secrets.providerKeys.get(id) : secrets.readCustomProviderKey(id, agent)

  const findProvider = (providerId: string) => catalog.getActiveCatalog().providers.find(({ id }) => id === providerId)

  function isConnected(provider: CatalogProvider): boolean {
    const { id, source, auth, sharedBy } = provider
    if (sharedBy) return !sharedBy.isPaused
    if (auth.method === 'oauth') {
      const hasNativeLogin = () =>
        auth.native !== undefined && nativeLogins.isLoggedIn(auth.native) && loginBindings.mayUse(id)
      return serviceLogins.login(provider)?.isLoggedIn() ?? hasNativeLogin()
    }
    if (auth.method === 'managed') return accounts.getAppCapabilities().canUseMarnuGateway && hasAccountKey(provider)
    if (source === 'builtin') return auth.method !== 'apiKey' || secrets.providerKeys.has(id)
    return hasCustomProviderCredential(provider, secrets.readCustomProviderKey)
  }

  /** It is the same for every agent, and for pictures alone. */
  const hasAccountKey = (provider: CatalogProvider) => readKey(provider, provider.agents[0] ?? 'codex') !== null

  const accountOf = ({ id, auth }: CatalogProvider) =>
    auth.native === 'codex' ? nativeLogins.readCodexAccount() : (signedIn.get(id) ?? serviceLogins.accountOf(id))

  function notifyChanged(): void {
    captureOwner().push(providerChannels.maker.onProvidersChanged, undefined)
    listeners.call()
  }

  const customProviders = createCustomProviders({
    accounts,
    localDb,
    catalog,
    credentials,
    removeLogin: (providerId) => serviceLogins.removeSubscriptionAccountCredentialsReversibly(providerId),
    mutations,
    onRemoved: (providerId) => removals.call(providerId),
    log,
    now,
  })
  const fetchModels = (request: ProbeRequest) => runModelListFetch(request, probeTools)
  const serviceLogins = createServiceLogins({
    env,
    accounts,
    fetch: network.fetch,
    openPage: options.openPage,
    now,
    async connect(...login) {
      const { createServiceConnection } = await import('./serviceLogins/connectService')
      return createServiceConnection({ catalog, customProviders, fetchModels })(...login)
    },
    onEnded: (providerId) => refusedLogins.report(providerId, 'claude-code', {}),
    log,
  })
  const refreshModels = createModelRefresh({
    catalog,
    customProviders,
    login: serviceLogins.login,
    loginProgram: loginPrograms.call,
    accountOf: (providerId) => signedIn.get(providerId),
    askAccount: async () => accountService.call()?.refreshModels(),
    isConnected,
    readKey,
    fetchModels,
    captureOwner() {
      const scope = accounts.activeOwnerScopeKey()
      return () => accounts.isOwnerScopeCurrent(scope)
    },
  })

  const loginProgramOf = (providerId: string) => serviceLogins.program(providerId) ?? loginPrograms.call(providerId)

  const usages = createSubscriptionUsages({
    accounts,
    captureOwner,
    localDb,
    router,
    ask: async (providerId) => (await loginProgramOf(providerId)?.readUsage?.()) ?? null,
    now,
    log,
  })

  const groups = createProviderGroups({
    accounts,
    captureOwner,
    catalog,
    router,
    isConnected,
    usedPercent: usages.usedPercent,
    now,
    log,
  })

  let renewal: Promise<void> | undefined

  /** Requests that come together wait for the same renewal: a second one would spoil the first. */
  function renewCodexLogin(agent: AgentKind): Promise<void> {
    renewal ??= (loginPrograms.call('openai')?.renew?.() ?? Promise.resolve(null))
      .then(nativeLogins.noteCodexToken)
      .catch((error: unknown) => {
        log.warn('the ChatGPT login could not be renewed', { error: errorText(error) })
        refusedLogins.report('openai', agent, {})
      })
      .finally(() => {
        renewal = undefined
      })
    return renewal
  }

  /** What ships is enough to work with, so nobody waits for this or needs to hear of its failure. */
  function refreshInBackground(providerId: string): void {
    refreshModels(providerId).catch((error: unknown) =>
      log.info('the models of a provider could not be refreshed', { providerId, error: errorText(error) }),
    )
  }

  const providers: Providers = {
    catalog,
    loginPrograms,
    mayUseLogin: loginBindings.mayUse,
    noteUsage: usages.note,
    usageLimitEnd: usages.limitEnd,
    noteLogin(providerId, account) {
      usages.noteLogin(providerId, account)
      const known = signedIn.get(providerId)
      if (isDeepStrictEqual(known, account)) return
      signedIn.set(providerId, account)
      // Who had not been asked about may have counted as logged in.
      if (!known && !account) return notifyChanged()
      if (providerId === 'openai') nativeLogins.noteCodexToken(null)
      refusedLogins.forget(providerId)
      notifyChanged()
      // What one account was offered says nothing of the next one.
      forgetLoginModels(catalog, providerId)
      if (account) refreshInBackground(providerId)
    },
    groups,
    accountService,
    renewKey: async (providerId, refusedKey) =>
      findProvider(providerId)?.auth.method === 'managed'
        ? ((await accountService.call()?.renewKey(providerId, refusedKey)) ?? null)
        : null,
    replaceAccountProviders: accountProviders.replace,
    replaceSharedProviders: sharedProviders.replace,
    answerElsewhere,
    changeRoute: mutations.run,
    noteNewKey: noteNewLogin,
    customProviders,
    localServers,
    startServer: localServers.call,
    beginAnswer: runningAnswers.begin,
    isAnswering: runningAnswers.isAnswering,
    listProviders: () =>
      listProviderViews({
        catalog,
        isConnected,
        isLoginRefused: refusedLogins.has,
        problemOf: upstreamProblems.of,
        hasLogin: serviceLogins.has,
        hasCodeLogin: serviceLogins.hasCode,
        contextLimits,
        accountOf,
        isLent: groups.lentReader(),
      }),
    async readLoginHeaders(providerId, agent) {
      const provider = findProvider(providerId)
      const login = provider && serviceLogins.login(provider)
      if (login) return login.readHeaders(agent)
      if (providerId !== 'openai' || !nativeLogins.isLoggedIn('codex') || !loginBindings.mayUse(providerId)) return null
      const headers = nativeLogins.readCodexLoginHeaders()
      if (headers || refusedLogins.has(providerId)) return headers
      await renewCodexLogin(agent)
      return nativeLogins.readCodexLoginHeaders()
    },
    isConnected(providerId) {
      const provider = findProvider(providerId)
      return provider !== undefined && isConnected(provider)
    },
    isReadByOthers: (providerId) =>
      [providerId, ...groups.standInsOf(providerId)].some((id) => findProvider(id)?.source === 'shared'),
    async whileKeyChanges(providerId, change) {
      await mutations.run(providerId, change)
      if (findProvider(providerId)?.source === 'builtin') noteNewKey(providerId)
      else notifyChanged()
    },
    isProviderRouteMutationInProgress: mutations.isInProgress,
    findOutage(providerId) {
      const provider = findProvider(providerId)
      if (!provider) return undefined
      const { name, auth } = provider
      if (isProviderDisabled(catalog.disableOverrides.read(), providerId)) {
        return `"${name}" is switched off in the settings. Switch it on, or choose another model.`
      }
      if (serviceLogins.login(provider)?.isLoggedIn() === false) {
        return `Nobody is signed in to "${name}". Sign in again in the settings, or select an available provider.`
      }
      if (auth.method === 'managed' && !isConnected(provider)) {
        return `"${name}" has no key from your account yet. Look at your account in the settings, or choose another model.`
      }
      if (auth.method !== 'apiKey' || isConnected(provider)) return undefined
      return `"${name}" has no API key in the settings. Enter one, or choose another model.`
    },
    async reportLoginRefused(providerId, agent, { headers }) {
      const provider = findProvider(providerId)
      const refused = /^Bearer (.+)$/i.exec(headers.authorization ?? '')?.[1]
      if (refused && provider && serviceLogins.login(provider)) {
        return serviceLogins.replaceToken(providerId, refused)
      }
      // Many requests are on their way at once, and some still have a token that was renewed meanwhile.
      const isEarlier =
        provider?.auth.native === 'codex' &&
        refused &&
        nativeLogins.readCodexLoginHeaders()?.authorization !== headers.authorization
      if (!isEarlier) refusedLogins.report(providerId, agent, headers)
    },
    reportLoginAccepted(providerId) {
      refusedLogins.forget(providerId)
      upstreamProblems.forget(providerId)
    },
    reportProviderUpstreamError: upstreamProblems.reportProviderUpstreamError,
    describesImages() {
      smallModels.invalidateIfChanged()
      return smallModels.read().describesImages
    },
    getModelContextLimit(target) {
      const { agent, providerId, modelId } = target
      const limit = contextLimits.read(target)
      if (limit === null) return null
      return resolveConfiguredContextWindow(catalog.getActiveCatalog(), agent, providerId, modelId, limit) ?? limit
    },
    onProvidersChanged: (listener) => listeners.add(listener),
    onProviderRemoved: (listener) => removals.add(listener),
    async startForOwner(scope) {
      refusedLogins.forgetAll()
      upstreamProblems.forgetAll()
      groups.forgetLimits()
      // What somebody signs in to is his.
      programLogins.cancelAll()
      accountProviders.load()
      sharedProviders.load()
      void catalog.refresh()
      await loginBindings
        .takeFromLocalOwner()
        .catch((error) => log.warn('local native provider binding migration failed', { error: errorText(error) }))
      usages
        .load(scope)
        .catch((error) => log.warn('the use of subscriptions is not known', { error: errorText(error) }))
      await customProviders.loadIntoCatalog(scope)
      if (!accounts.isOwnerScopeCurrent(scope)) return
      for (const provider of catalog.getActiveCatalog().providers) {
        const { id, source, auth } = provider
        const login = serviceLogins.login(provider)
        if (login) {
          // What the last owner was offered says nothing of this one.
          forgetLoginModels(catalog, id)
          takeKnownModels(catalog, provider, login)
        }
        const hasKey = () => auth.method === 'apiKey' && secrets.providerKeys.has(id)
        const isAskable = () => hasKey() || login?.isLoggedIn()
        if (source === 'builtin' && isAskable()) refreshInBackground(id)
      }
    },
    dispose() {
      stopServing()
      void importing?.then((stop) => stop())
      usages.dispose()
      groups.dispose()
      programLogins.cancelAll()
      stopListening()
      listeners.clear()
      removals.clear()
      catalog.dispose()
    },
  }

  function noteNewKey(providerId: string): void {
    notifyChanged()
    if (secrets.providerKeys.has(providerId)) refreshInBackground(providerId)
    else removals.call(providerId)
  }

  function noteNewLogin(providerId: string): void {
    refusedLogins.forget(providerId)
    upstreamProblems.forget(providerId)
    notifyChanged()
  }

  const programLogins = createProgramLogins({
    program: loginProgramOf,
    onPage: (providerId, page) => router.push(providerChannels.maker.onProviderLoginPage, { providerId, ...page }),
    async onSignedIn(providerId) {
      if (serviceLogins.has(providerId)) usages.noteOtherLogin(providerId)
      else {
        await loginBindings
          .claim(providerId, 'explicit-provider-oauth')
          .catch((error) => log.warn('the new login is bound to nobody', { providerId, error: errorText(error) }))
      }
      noteNewLogin(providerId)
      // One that the login has just added came with its models.
      if (findProvider(providerId)?.source === 'builtin') refreshInBackground(providerId)
    },
    async onSignedOut(providerId) {
      if (serviceLogins.has(providerId)) {
        usages.noteOtherLogin(providerId)
        forgetLoginModels(catalog, providerId)
      } else await loginBindings.revoke(providerId)
      noteNewLogin(providerId)
    },
    log,
  })
  const stopListening = catalog.onChanged(notifyChanged)
  const builtinApiKeys = createBuiltinApiKeys({
    secrets,
    catalog,
    mutations,
    onKeyChanged: noteNewKey,
    log,
  })
  let importing: Promise<() => void> | undefined
  router.serveLater(providerChannels.providerImport, () => {
    importing ??= import('./import').then(({ serveProviderImport }) =>
      serveProviderImport({ router, accounts, catalog, customProviders, builtinApiKeys, readKey, probeTools, now }),
    )
    return importing
  })
  const stopServing = registerProviderRequests({
    router,
    accounts,
    providers,
    customProviders,
    builtinApiKeys,
    contextLimits,
    nativeLogins,
    programLogins,
    isPresetOffered: serviceLogins.isOffered,
    async claimLogin(providerId) {
      const { native } = findProvider(providerId)?.auth ?? {}
      if (native && nativeLogins.isLoggedIn(native)) await loginBindings.claim(providerId, 'explicit-provider-oauth')
    },
    readKey,
    refreshModels,
    probeTools,
    notifyChanged,
  })
  return providers
}
