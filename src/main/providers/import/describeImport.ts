import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { ProviderImportPreview } from '@marnu/maker-shared/channels/providers'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { parseProviderUrl, withoutTrailingSlashes } from '@marnu/model-providers/addresses'
import type { ReadApiKey } from '../endpoints'
import type { AgentKeys, ImportDraft } from './draft'
import { findUpdateFault, type Resolution } from './resolve'

interface Facts {
  readonly draft: ImportDraft
  readonly resolution: Resolution
  /** The provider as it will be. */
  readonly provider: CatalogProvider
  readonly providers: readonly CatalogProvider[]
  readonly readKey: ReadApiKey
  readonly nameOf: (provider: CatalogProvider) => string
}

/** All that the user needs to know before they agree. Two that are equal change the same. */
export function describeImport(facts: Facts): Omit<ProviderImportPreview, 'previewId'> {
  const { draft, resolution, provider, providers, readKey, nameOf } = facts
  const { action, providerId, existing } = resolution
  const keys = keysOf(draft, provider)
  const agents = AGENT_KINDS.filter((agent) => (existing ? keys[agent] : provider.routing[agent]))
  const runtimes = draft.kind === 'custom' && !existing ? Object.values(draft.config.runtimes) : []
  return {
    action,
    providerId,
    name: nameOf(provider),
    replacesKey: existing !== undefined && agents.some((agent) => readKey(existing, agent)),
    keyEnds: [...new Set(Object.values(keys).map(endOf))],
    addresses: addressesOf(provider, agents),
    headerNames: [...new Set(runtimes.flatMap(({ headers }) => Object.keys(headers ?? {})))],
    agents,
    targets: providers.filter((one) => !findUpdateFault(draft, one)).map((one) => ({ id: one.id, name: nameOf(one) })),
    canCreate: draft.kind === 'custom' && (draft.isIdFree || !providers.some(({ id }) => id === draft.config.id)),
  }
}

/** A built-in provider has one key for all agents. */
export function keysOf(draft: ImportDraft, { agents }: CatalogProvider): AgentKeys {
  return draft.kind === 'custom' ? draft.keys : Object.fromEntries(agents.map((agent) => [agent, draft.key]))
}

/** Enough to tell two keys apart. A short one would be half told by that. */
const endOf = (key: string) => (key.length < 16 ? '' : key.slice(-4))

/** A query may hold a key, so it stays out. */
function addressesOf({ routing }: CatalogProvider, agents: readonly (typeof AGENT_KINDS)[number][]): string[] {
  const routes = agents.flatMap((agent) => routing[agent] ?? [])
  const shown = new Map<string, string>()
  // Lists of models come last: they are worth a line only where they lie on another server.
  for (const address of [...routes.map(({ upstream }) => upstream), ...routes.map(({ modelsUrl }) => modelsUrl)]) {
    const url = parseProviderUrl(address ?? '')
    if (url && !shown.has(url.origin)) shown.set(url.origin, url.origin + withoutTrailingSlashes(url.pathname))
  }
  return [...shown.values()]
}
