import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { createImageNormalizationTransform, loadImageCodec } from '@marnu/model-bridges/images/index'
import type { JsonObject } from '@marnu/model-bridges/types'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import { Callers, createSecret } from './callers'
import { claudeCodeEnv, claudeCodeModels, legacyToSdkModelString } from './claudeCode'
import { CODEX_AUTO_REVIEW_MODEL, CODEX_MODEL_PROVIDER, codexThreadConfig } from './codexRoute'
import { isModelPath, requestForOthers } from './forOthers'
import { createImagesInWords } from './imagesInWords'
import { createLimitEnds } from './limitEnds'
import { buildPiModelsFile, PI_SESSION_ID_ENV, PI_SESSION_TOKEN_ENV, piProviderName } from './pi/modelsFile'
import { createRecovery } from './proxyRecovery'
import { defaultProviderForModel, findModel } from './routes/providerRouting'
import { type ProxyServer, startProxyServer } from './server'
import type {
  ClaudeCodeAccess,
  CodexAccess,
  CodexRouteRequest,
  ModelAnswer,
  ModelProxy,
  ModelProxyOptions,
  OthersRequest,
  PiAccess,
  SessionRoute,
  SessionRouteRequest,
} from './types'
import { createSendUpstream } from './upstream'

export { legacyToSdkModelString } from './claudeCode'
export type * from './types'

/** The address at which every agent process finds its models. It adds the credentials, so no agent ever holds a key. */
export function createModelProxy(options: ModelProxyOptions): ModelProxy {
  const { accounts, catalog, network } = options
  const log = createLogger('proxy')
  const callers = new Callers()
  const send = createSendUpstream(network, log, options.onUnreachable)
  const sendWithRecovery = createRecovery(log)
  const limitEnds = createLimitEnds(options.usageLimitEnd)
  const putImagesInWords = createImagesInWords(options, log)
  const shrinkImages = createImageNormalizationTransform(options.loadImageCodec ?? (() => loadImageCodec(log)))
  const normalizeImages = (body: JsonObject) =>
    shrinkImages(body).catch((error) => {
      log.warn('the images of a request go on as they are', { err: errorText(error) })
      return body
    })
  let starting: Promise<ProxyServer> | undefined
  let server: ProxyServer | undefined
  let isDisposed = false

  async function ready(): Promise<ProxyServer> {
    if (isDisposed) throw new Error('the model proxy has ended')
    starting ??= startProxyServer({
      ...options,
      normalizeImages,
      callers,
      send,
      sendWithRecovery,
      putImagesInWords,
      limitEnds,
      log,
    })
    try {
      server = await starting
      return server
    } catch (error) {
      // The next one may find a free port.
      starting = undefined
      throw error
    }
  }

  const endpointOf = ({ url }: ProxyServer) => `${url}/${callers.sharedSecret}`

  function providerOf(agent: AgentKind, { providerId, model }: SessionRoute): CatalogProvider | undefined {
    if (providerId) return catalog.getActiveCatalog().providers.find(({ id }) => id === providerId)
    const implicit = defaultProviderForModel(
      catalog.getSelectableCatalog(),
      agent,
      model,
      options.providers.isConnected,
    )
    return implicit.kind === 'provider' ? implicit.provider : undefined
  }

  /** The agent talks to the login's service itself; its credentials never pass through here. */
  const usesOwnLogin = (agent: AgentKind, route: SessionRoute) =>
    providerOf(agent, route)?.routing[agent]?.authStrategy === 'oauth-passthrough'

  /** A session that names no provider stays with the one that it began with. */
  const bound = (agent: AgentKind, route: SessionRoute): SessionRoute => ({
    model: route.model,
    providerId: providerOf(agent, route)?.id ?? route.providerId,
  })

  function admit(agent: AgentKind, request: SessionRouteRequest) {
    const { sessionId } = request
    const ownerScope = accounts.activeOwnerScopeKey()
    return callers.add({ agent, sessionId, route: bound(agent, request), ownerScope, startModels: [] })
  }

  /** Also agents with a login of their own, whose requests never come by here. */
  function assertServed({ providerId }: SessionRoute): void {
    const outage = providerId ? options.providers.findOutage(providerId) : undefined
    if (outage) throw new Error(outage)
  }

  async function prepareClaudeCode(request: SessionRouteRequest): Promise<ClaudeCodeAccess> {
    assertServed(request)
    const model = legacyToSdkModelString(request.model)
    if (usesOwnLogin('claude-code', request)) {
      const changeRoute = (route: SessionRoute) => usesOwnLogin('claude-code', route)
      return { env: {}, model, usesOwnLogin: true, changeRoute, release() {} }
    }
    const { url } = await ready()
    const caller = admit('claude-code', request)
    const env = claudeCodeEnv(`${url}/${caller.secret}`, request.model, providerOf('claude-code', request))
    caller.rememberModels(claudeCodeModels(env))
    return {
      env,
      model,
      usesOwnLogin: false,
      changeRoute(route) {
        if (usesOwnLogin('claude-code', route)) return false
        caller.changeRoute(bound('claude-code', route))
        return true
      },
      release: caller.remove,
    }
  }

  async function prepareCodex(request: CodexRouteRequest): Promise<CodexAccess> {
    assertServed(request)
    const { model } = request
    if (usesOwnLogin('codex', request)) {
      const changeRoute = (route: SessionRoute) => usesOwnLogin('codex', route)
      const own = { config: {}, modelProvider: 'openai' }
      return { ...own, model, usesOwnLogin: true, isOutdated: () => false, changeRoute, release() {} }
    }
    const { url } = await ready()
    const caller = admit('codex', request)
    caller.rememberModels([model, CODEX_AUTO_REVIEW_MODEL], request.subagentModels)
    const provider = providerOf('codex', request)
    const contextWindow = provider && findModel(provider, 'codex', model)?.contextWindow
    const offersImages = () => providerOf('codex', request)?.routing.codex?.supportsImageGeneration === true
    const makesImages = offersImages()
    return {
      model,
      modelProvider: CODEX_MODEL_PROVIDER,
      config: codexThreadConfig(url, caller.secret, { contextWindow, makesImages }),
      usesOwnLogin: false,
      isOutdated: () => offersImages() !== makesImages,
      changeRoute(route) {
        if (usesOwnLogin('codex', route)) return false
        caller.changeRoute(bound('codex', route))
        return true
      },
      release: caller.remove,
    }
  }

  async function preparePi(request: SessionRouteRequest): Promise<PiAccess> {
    assertServed(request)
    const endpoint = endpointOf(await ready())
    const sessionToken = createSecret()
    const modelsFile = buildPiModelsFile(catalog.getSelectableCatalog(), endpoint)
    let current: SessionRoute = request
    const nameOf = (route: SessionRoute) => {
      const provider = providerOf('pi', route)
      const name = provider && piProviderName(provider.id)
      const id = provider && findModel(provider, 'pi', route.model)?.id
      const isListed = name && modelsFile.providers[name]?.models.some((model) => model.id === id)
      return isListed && id ? { provider: name, model: id } : undefined
    }
    const named = nameOf(request)
    if (!named) throw new Error(`pi can't use model '${request.model}' of provider '${request.providerId ?? ''}'`)
    const resolveProviderId = () => providerOf('pi', current)?.id ?? null
    const ownerScope = accounts.activeOwnerScopeKey()
    const release = callers.addPi(request.sessionId, { token: sessionToken, resolveProviderId, ownerScope })
    return {
      ...named,
      env: { [PI_SESSION_ID_ENV]: request.sessionId, [PI_SESSION_TOKEN_ENV]: sessionToken },
      modelsFile,
      nameOf,
      changeRoute(route) {
        if (!nameOf(route)) return false
        current = route
        return true
      },
      release,
    }
  }

  async function prepareMessages(agent: AgentKind, { sessionId, ...route }: SessionRouteRequest) {
    const { url } = await ready()
    const ownerScope = accounts.activeOwnerScopeKey()
    const caller = callers.add({ agent, sessionId, route, ownerScope, startModels: [], isAppsOwn: true })
    return { address: `${url}/${caller.secret}/v1/messages`, release: caller.remove }
  }

  async function answerOthers(request: OthersRequest): Promise<ModelAnswer> {
    const { agent, sessionId, providerId, model, path } = request
    if (!isModelPath(path)) throw new Error('there is no model at this address')
    assertServed(request)
    const { url } = await ready()
    const [route, ownerScope] = [{ providerId, model }, accounts.activeOwnerScopeKey()]
    const caller = callers.add({ agent, sessionId, route, ownerScope, startModels: [], isFromAfar: true })
    try {
      return await requestForOthers(`${url}/${caller.secret}${path}`, request)
    } finally {
      // Who has been let in is answered to the end.
      caller.remove()
    }
  }

  return {
    async start() {
      await ready()
    },
    async dispose() {
      isDisposed = true
      await (await starting?.catch(() => undefined))?.close()
      server = undefined
    },
    getClaudeEndpoint() {
      if (!server) throw new Error('the model proxy has not started')
      return endpointOf(server)
    },
    prepareClaudeCode,
    prepareCodex,
    preparePi,
    prepareMessages,
    answerOthers,
    addLimitEnd: limitEnds.addTo,
  }
}
