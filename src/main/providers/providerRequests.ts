import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import {
  type CustomProviderSave,
  LOGIN_MODES,
  type ModelContextTarget,
  type ProviderList,
  type ProviderProbe,
  providerChannels,
} from '@marnu/maker-shared/channels/providers'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import { isSameOwnerStamp, parseDataOwnerPushStamp } from '@marnu/maker-shared/owner'
import { isProviderRequestPath } from '@marnu/model-providers/addresses'
import { isProviderId } from '@marnu/model-providers/catalogDocument'
import {
  resolveConfiguredContextWindow,
  resolveModelDefaultContextWindow,
} from '@marnu/model-providers/modelDescriptors'
import { isWireProtocolForAgent } from '@marnu/model-providers/wireProtocols'
import type { Accounts } from '../accounts/types'
import { requireBoolean, requireEnum, requireObject, requireString } from '../foundation/arguments'
import type { Caller, Router } from '../foundation/router'
import { createStops } from '../foundation/stops'
import type { BuiltinApiKeys } from './builtinApiKeys'
import type { ContextLimits } from './contextLimits'
import { parseHeaders } from './customProviderConfig'
import type { CustomProviders } from './customProviders'
import { type ReadApiKey, typedEndpoint } from './endpoints'
import { MAX_ADDRESS_LENGTH, MAX_MODEL_ID_LENGTH, MAX_MODELS_PER_RUNTIME } from './limits'
import type { NativeLogins } from './nativeLogins'
import { type ProbeRequest, runModelListFetch, runProviderProbe } from './probe'
import type { ProgramLogins } from './programLogins'
import { staysWithinOrigins } from './providerCredentials'
import type { Providers } from './types'

export interface ProviderRequestOptions {
  readonly router: Pick<Router, 'serve'>
  readonly accounts: Pick<Accounts, 'getActiveDataOwnerPushStamp' | 'isAppSessionBoundaryPending'>
  readonly providers: Pick<
    Providers,
    'catalog' | 'listProviders' | 'mayUseLogin' | 'readLoginHeaders' | 'reportLoginAccepted'
  >
  readonly customProviders: CustomProviders
  readonly builtinApiKeys: BuiltinApiKeys
  readonly contextLimits: ContextLimits
  readonly nativeLogins: NativeLogins
  readonly programLogins: ProgramLogins
  /** False for a service where nobody can sign in with this app. */
  readonly isPresetOffered: (preset: ProviderPreset) => boolean
  /** The user wants to work with the login that an agent's program has. */
  readonly claimLogin: (providerId: string) => Promise<void>
  readonly readKey: ReadApiKey
  readonly refreshModels: (providerId: string) => Promise<void>
  readonly probeTools: Parameters<typeof runProviderProbe>[1]
  readonly notifyChanged: () => void
}

const DONE = { ok: true } as const

/** What pages ask about providers. The answer stops serving them. */
export function registerProviderRequests(options: ProviderRequestOptions): () => void {
  const { router, accounts, customProviders, builtinApiKeys, contextLimits, probeTools, programLogins } = options
  const { catalog, listProviders } = options.providers

  function assertOwner(value: unknown, message: string): void {
    if (value === undefined || value === null) return
    const stamp = parseDataOwnerPushStamp(value)
    if (!stamp) throwIpcError('INVALID_PARAMS', 'Invalid owner scope')
    const isActive = isSameOwnerStamp(stamp, accounts.getActiveDataOwnerPushStamp())
    if (!isActive || accounts.isAppSessionBoundaryPending()) throwIpcError('INVALID_PARAMS', message)
  }

  async function endpointOf(value: unknown): Promise<ProbeRequest> {
    const probe = parseProbe(value)
    const stored = catalog.getActiveCatalog().providers.find(({ id }) => id === probe.providerId)
    const endpoint = typedEndpoint(probe, stored, options.readKey)
    const { upstream, modelsUrl } = stored?.routing[probe.agent] ?? {}
    const usesLogin = stored?.source === 'user' && stored.auth.method === 'oauth'
    if (!usesLogin || !upstream || !staysWithinOrigins(probe, { baseUrl: upstream, modelsUrl })) return endpoint
    const proof = await options.providers.readLoginHeaders(stored.id, probe.agent)
    return { ...endpoint, headers: { ...endpoint.headers, ...proof } }
  }

  const ownTouches = {
    async setProviderPresentation(_caller: Caller, value: unknown) {
      const { providerId, name } = requireObject(value, 'presentation')
      const label = name === undefined ? undefined : requireString(name, 'name', { allowEmpty: true }).trim()
      await catalog.presentations.setProviderPresentation(requireProviderId(providerId), { name: label })
    },
    setModelsDisabled(_caller: Caller, id: unknown, modelIds: unknown, disabled: unknown) {
      const isSound = Array.isArray(modelIds) && modelIds.length <= MAX_MODELS_PER_RUNTIME
      if (!isSound) return throwIpcError('INVALID_PARAMS', 'model ids must be a list')
      const ids = modelIds.map((modelId) => requireString(modelId, 'model id', { maxLength: MAX_MODEL_ID_LENGTH }))
      catalog.disableOverrides.setModelsDisabled(requireProviderId(id), ids, requireBoolean(disabled, 'disabled'))
    },
  }

  return router.serve(providerChannels.maker, {
    ...ownTouches,
    listProviders(caller): ProviderList {
      const { providers } = catalog.getActiveCatalog()
      // A window keeps the choice itself and sends it here; only others depend on the copy.
      const modelVisibilityOverrides = catalog.getModelVisibilityMirrorSnapshot(providers, caller.kind === 'window')
      return { providers: listProviders(), modelVisibilityOverrides, ...accounts.getActiveDataOwnerPushStamp() }
    },
    listProviderPresets: () => catalog.getActiveCatalog().presets.filter(options.isPresetOffered),
    getCustomProvider: (_caller, id) => customProviders.get(requireProviderId(id)),
    saveCustomProvider: (_caller, save) => customProviders.save(parseSave(save)),
    async disconnectCustomProvider(_caller, id, ownerScope) {
      assertOwner(ownerScope, 'Provider owner changed')
      await customProviders.remove(requireProviderId(id))
      return DONE
    },
    async storeBuiltinApiKey(_caller, id, key) {
      await builtinApiKeys.store(id, key)
      return DONE
    },
    async removeBuiltinApiKey(_caller, id, ownerScope) {
      assertOwner(ownerScope, 'Provider owner changed')
      await builtinApiKeys.remove(id)
      return DONE
    },
    async providerOAuthLogin(caller, id, wanted) {
      const providerId = requireProviderId(id)
      const mode = wanted === undefined ? 'browser' : requireEnum(wanted, LOGIN_MODES, 'login mode')
      const who = whoIs(caller)
      const leave = () => programLogins.leave(providerId, who)
      // A page that is gone, or was loaded anew, can neither finish it nor see how it ended.
      const stops = createStops()
      if (caller.kind === 'window') stops.add(caller.window.on('closed', leave), caller.window.on('ready', leave))
      try {
        return await programLogins.signIn(providerId, who, mode)
      } finally {
        stops.dispose()
      }
    },
    cancelProviderOAuthLogin: (caller, id) => programLogins.leave(requireProviderId(id), whoIs(caller)),
    async providerOAuthLogout(_caller, id, ownerScope) {
      assertOwner(ownerScope, 'Provider owner changed')
      await programLogins.signOut(requireProviderId(id))
      return DONE
    },
    async setProviderSuspended(_caller, id, suspended) {
      const providerId = requireProviderId(id)
      const isOff = requireBoolean(suspended, 'suspended')
      if (!isOff) await options.claimLogin(providerId)
      return catalog.disableOverrides.setProviderDisabled(providerId, isOff)
    },
    async probeProvider(_caller, value) {
      const result = await runProviderProbe(await endpointOf(value), probeTools)
      const { providerId, apiKey } = parseProbe(value)
      if (result.ok && providerId && !apiKey) options.providers.reportLoginAccepted(providerId)
      return result
    },
    fetchProviderModels: async (_caller, probe) => runModelListFetch(await endpointOf(probe), probeTools),
    async refreshProviderModels(_caller, id) {
      await options.refreshModels(requireProviderId(id))
      // The agents' own logins change without a word; this is when windows hear of it.
      options.notifyChanged()
      return DONE
    },
    scanLocalClis: () =>
      options.nativeLogins.scanLocalCliAuth().map((row) => ({
        ...row,
        sharedWithMarnu: row.loggedIn && options.providers.mayUseLogin(row.providerId),
      })),
    syncModelVisibility(_caller, owner, overrides, settings) {
      const { followCatalogKeys, pending, fallback } = requireObject(settings ?? {}, 'options')
      if (!isSameOwnerStamp(parseDataOwnerPushStamp(owner), accounts.getActiveDataOwnerPushStamp())) {
        throwIpcError('PRECONDITION_FAILED', 'the data owner changed')
      }
      const keys = Array.isArray(followCatalogKeys) ? followCatalogKeys.filter((key) => typeof key === 'string') : []
      const changed = catalog.setModelVisibilityMirror(overrides, {
        pending: pending === true,
        fallback: fallback !== false,
        followCatalogKeys: keys,
      })
      if (changed) options.notifyChanged()
    },
    getModelContextLimit(_caller, value) {
      const target = parseContextTarget(value)
      const { agent, providerId, modelId } = target
      const limit = contextLimits.read(target)
      const active = catalog.getActiveCatalog()
      const window =
        resolveConfiguredContextWindow(active, agent, providerId, modelId, limit) ??
        resolveModelDefaultContextWindow(active, agent, providerId, modelId)
      return { limit, window: window ?? null }
    },
    async setModelContextLimit(_caller, value, limit) {
      if (limit !== null && typeof limit !== 'number') throwIpcError('INVALID_PARAMS', 'invalid context limit')
      await contextLimits.write(parseContextTargets(value), limit)
      options.notifyChanged()
    },
  })
}

const whoIs = (caller: Caller): unknown => (caller.kind === 'window' ? caller.window : caller.kind)

function requireProviderId(value: unknown): string {
  return isProviderId(value) ? value : throwIpcError('INVALID_PARAMS', 'Invalid provider id')
}

/** The provider itself is looked at where it is saved. */
function parseSave(value: unknown): CustomProviderSave {
  const { provider, apiKeys = {} } = requireObject(value, 'save')
  const keys = Object.entries(requireObject(apiKeys, 'apiKeys')).filter(([, key]) => key !== undefined)
  return {
    provider: requireObject(provider, 'provider') as unknown as CustomProviderSave['provider'],
    apiKeys: Object.fromEntries(
      keys.map(([agent, key]) => [requireAgent(agent), requireString(key, 'api key', { allowEmpty: true })]),
    ),
  }
}

const requireAgent = (value: unknown): AgentKind => requireEnum(value, AGENT_KINDS, 'agent')

function parseProbe(value: unknown): ProviderProbe {
  const probe = requireObject(value, 'probe')
  const { wireProtocol, requestPath, authStrategy } = probe
  const agent = requireAgent(probe.agent)
  if (wireProtocol && !isWireProtocolForAgent(agent, wireProtocol))
    throwIpcError('INVALID_PARAMS', 'unknown wireProtocol')
  if (requestPath && !isProviderRequestPath(requestPath)) throwIpcError('INVALID_PARAMS', 'invalid requestPath')
  const optionalText = (name: 'providerId' | 'modelsUrl' | 'apiKey' | 'modelId', maxLength: number) => {
    const text = probe[name] ? requireString(probe[name], name, { maxLength }).trim() : ''
    return text ? { [name]: text } : {}
  }
  return {
    agent,
    baseUrl: requireString(probe.baseUrl, 'baseUrl', { allowEmpty: true, maxLength: MAX_ADDRESS_LENGTH }).trim(),
    ...(isWireProtocolForAgent(agent, wireProtocol) ? { wireProtocol } : {}),
    ...(isProviderRequestPath(requestPath) ? { requestPath } : {}),
    ...(authStrategy === undefined
      ? {}
      : {
          authStrategy: requireEnum(
            authStrategy,
            ['api-key-header', 'oauth-token', 'provider-oauth-header', 'oauth-passthrough', 'none'],
            'authStrategy',
          ),
        }),
    ...(probe.headers === undefined ? {} : { headers: parseHeaders(probe.headers, 'headers') }),
    ...(probe.isScan === true ? { isScan: true } : {}),
    ...optionalText('providerId', 128),
    ...optionalText('modelsUrl', MAX_ADDRESS_LENGTH),
    ...optionalText('apiKey', 16_384),
    ...optionalText('modelId', MAX_MODEL_ID_LENGTH),
  }
}

function parseContextTarget(value: unknown): ModelContextTarget {
  const { agent, providerId, modelId } = requireObject(value, 'context target')
  if (typeof modelId !== 'string' || !modelId || modelId.length > MAX_MODEL_ID_LENGTH || !isProviderId(providerId)) {
    return throwIpcError('INVALID_PARAMS', 'invalid context target')
  }
  return { agent: requireAgent(agent), providerId, modelId }
}

/** One model can run under several agents; its limit is set for them together. */
function parseContextTargets(value: unknown): readonly ModelContextTarget[] {
  const { relatedTargets = [] } = requireObject(value, 'context target')
  if (!Array.isArray(relatedTargets) || relatedTargets.length > 2) {
    return throwIpcError('INVALID_PARAMS', 'invalid related context targets')
  }
  const targets = [value, ...relatedTargets].map(parseContextTarget)
  const isOneProvider = targets.every(({ providerId }) => providerId === targets[0]?.providerId)
  if (!isOneProvider || new Set(targets.map(({ agent }) => agent)).size !== targets.length) {
    throwIpcError('INVALID_PARAMS', 'context targets must name distinct harnesses of one provider')
  }
  return targets
}
