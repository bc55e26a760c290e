import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { type ProviderImportPreview, providerChannels } from '@marnu/maker-shared/channels/providers'
import { isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { customProviderToCatalog } from '@marnu/model-providers/customProviders'
import { suggestedModels } from '@marnu/model-providers/suggestedModels'
import type { Accounts, OwnerScopeKey } from '../../accounts/types'
import { requireString } from '../../foundation/arguments'
import type { Router } from '../../foundation/router'
import type { BuiltinApiKeys } from '../builtinApiKeys'
import type { ModelCatalogStore } from '../catalog/types'
import type { CustomProviders } from '../customProviders'
import { type ReadApiKey, storedEndpoint } from '../endpoints'
import { type ProbeRequest, runModelListFetch, runProviderProbe } from '../probe'
import { describeImport, keysOf } from './describeImport'
import { type ImportDraft, parseImportDraft } from './draft'
import { withFoundModels } from './findModels'
import { readImportText } from './importText'
import { MAX_JSON_LENGTH } from './limits'
import { placeDraft, type Resolution, resolveDraft } from './resolve'

export interface ProviderImportOptions {
  readonly router: Pick<Router, 'serve'>
  readonly accounts: Pick<Accounts, 'activeOwnerScopeKey' | 'isOwnerScopeCurrent'>
  readonly catalog: Pick<ModelCatalogStore, 'getActiveCatalog' | 'presentations'>
  readonly customProviders: Pick<CustomProviders, 'save' | 'replaceKeys'>
  readonly builtinApiKeys: Pick<BuiltinApiKeys, 'store'>
  readonly readKey: ReadApiKey
  readonly probeTools: Parameters<typeof runProviderProbe>[1]
  readonly now: () => number
}

interface PreviewRecord {
  readonly draft: ImportDraft
  readonly scope: OwnerScopeKey
  readonly target: unknown
  readonly shown: ProviderImportPreview
  isConfirming: boolean
}

/** Takes providers and keys over from a link or a pasted text, once the user has seen what that changes. */
export function serveProviderImport(options: ProviderImportOptions): () => void {
  const { router, accounts, catalog, customProviders, builtinApiKeys, readKey, probeTools, now } = options
  /** Only the latest: it holds keys. */
  let latest: PreviewRecord | undefined

  const nameOf = ({ id, name, source }: CatalogProvider) =>
    (source === 'builtin' ? catalog.presentations.readProviderPresentation(id).name : undefined) ?? name

  /** The provider as it will be after the import. */
  function resultOf(draft: ImportDraft, { existing }: Resolution): CatalogProvider {
    if (existing) return existing
    if (draft.kind === 'builtin') return throwIpcError('NOT_FOUND', 'the provider is not known')
    return customProviderToCatalog(draft.config, catalog.getActiveCatalog(), new Date(now()).toISOString().slice(0, 10))
  }

  function describe(draft: ImportDraft, target: unknown) {
    const { providers } = catalog.getActiveCatalog()
    const resolution = resolveDraft(draft, providers, target)
    return describeImport({ draft, resolution, provider: resultOf(draft, resolution), providers, readKey, nameOf })
  }

  function requireRecord(previewId: unknown): PreviewRecord {
    const record = latest?.shown.previewId === previewId ? latest : undefined
    return record ?? throwIpcError('PRECONDITION_FAILED', 'preview this import again before confirming')
  }

  /** The user has agreed to what was shown and to nothing else. */
  function assertAsShown({ draft, scope, target, shown }: PreviewRecord): void {
    if (!accounts.isOwnerScopeCurrent(scope)) throwIpcError('PRECONDITION_FAILED', 'the active account changed')
    const { previewId: _, ...before } = shown
    if (!isDeepStrictEqual(describeNow(draft, target), before)) {
      throwIpcError('PRECONDITION_FAILED', 'provider list changed; preview the import again')
    }
  }

  /** Nothing when the provider is gone, has moved, or its id is taken now. */
  function describeNow(...args: Parameters<typeof describe>) {
    try {
      return describe(...args)
    } catch (error) {
      if (isIpcError(error)) return undefined
      throw error
    }
  }

  /** Requests as the imported provider would get them, with the imported keys and no others. */
  function endpointsOf({ draft, target }: PreviewRecord) {
    const provider = resultOf(draft, resolveDraft(draft, catalog.getActiveCatalog().providers, target))
    const keys = keysOf(draft, provider)
    const endpointFor = (agent: AgentKind): ProbeRequest | undefined => {
      const routing = provider.routing[agent]
      return routing && !routing.disabled
        ? storedEndpoint(provider, agent, routing, (_provider, one) => keys[one] ?? null)
        : undefined
    }
    const fetchModels = async (agent: AgentKind) => {
      const endpoint = endpointFor(agent)
      return endpoint ? runModelListFetch(endpoint, probeTools) : ({ ok: false, code: 'ADDRESS_INVALID' } as const)
    }
    return { provider, keys, endpointFor, fetchModels }
  }

  async function apply(record: PreviewRecord): Promise<void> {
    const { draft, shown } = record
    if (draft.kind === 'builtin') return builtinApiKeys.store(draft.provider, draft.key)
    if (shown.action === 'update') {
      return customProviders.replaceKeys(shown.providerId, draft.keys, () => assertAsShown(record))
    }
    const provider = await withFoundModels(draft.config, endpointsOf(record).fetchModels)
    assertAsShown(record)
    await customProviders.save({ provider, apiKeys: draft.keys }, { mustBeNew: true })
  }

  return router.serve(providerChannels.providerImport, {
    preview(_caller, text, wanted) {
      const source = requireString(text, 'text', { maxLength: 2 * MAX_JSON_LENGTH })
      const { providers, presets } = catalog.getActiveCatalog()
      const parsed = parseImportDraft(readImportText(source), presets)
      const { draft, target } = placeDraft(parsed, providers, wanted)
      const shown = { previewId: randomUUID(), ...describe(draft, target) }
      latest = { draft, scope: accounts.activeOwnerScopeKey(), target, shown, isConfirming: false }
      return shown
    },
    async test(_caller, previewId) {
      const record = requireRecord(previewId)
      assertAsShown(record)
      const { provider, keys, endpointFor, fetchModels } = endpointsOf(record)
      const agent = provider.agents.find((one) => keys[one] && endpointFor(one)) ?? provider.agents.find(endpointFor)
      const endpoint = agent && endpointFor(agent)
      if (!endpoint) return { ok: false, code: 'ADDRESS_INVALID' }
      let [model] = suggestedModels(provider.models[agent] ?? [])
      if (!model) {
        const found = await fetchModels(agent)
        if (!found.ok) return found
        model = suggestedModels(found.models)[0] as typeof model
      }
      // Lists of models are often public, so that only a message proves the key.
      return runProviderProbe({ ...endpoint, ...(model ? { modelId: model.id } : {}) }, probeTools)
    },
    async confirm(_caller, previewId) {
      const record = requireRecord(previewId)
      if (record.isConfirming) {
        throwIpcError('PRECONDITION_FAILED', 'provider import confirmation is already running')
      }
      assertAsShown(record)
      record.isConfirming = true
      try {
        await apply(record)
      } finally {
        record.isConfirming = false
      }
      if (latest === record) latest = undefined
      return { id: record.shown.providerId, name: record.shown.name }
    },
  })
}
