/*
 * Turns an untyped document into a ModelCatalog. A bad provider or registry header throws and so
 * rejects the whole document, while presets go through sanitizePresets instead. The registry is
 * read first, because the presets take missing model lists from it. Providers are checked in place
 * and handed on as the same objects.
 */
import { isAgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogProvider, ModelCatalog, ModelRegistry, ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import { isRecord } from '@marnu/maker-shared/records'
import { isProviderRequestPath, parseProviderUrl } from './addresses'
import { sanitizePresets } from './presets'
import { indexRegistry, REGISTRY_SCHEMA_VERSION, routeFieldsForAgent } from './registry'
import { validateProviderAccess } from './registryValidation'

const PROVIDER_ID = /^[A-Za-z0-9._-]{1,128}$/

export const isProviderId = (value: unknown): value is string => typeof value === 'string' && PROVIDER_ID.test(value)

/** Reads a whole catalog document, shipped or fetched. Throws when it is none. */
export function parseCatalogDocument(value: unknown): ModelCatalog {
  if (!isRecord(value) || !Array.isArray(value.providers)) throw new Error('catalog providers must be an array')
  const registry = value.modelRegistry === undefined ? undefined : parseRegistry(value.modelRegistry)
  const ids = new Set<string>()
  // The id is checked before it is compared, so the set holds valid ids only. Ids are compared
  // exactly: 'Acme' and 'acme' are two providers.
  for (const provider of value.providers) {
    const fault = validateProvider(provider)
    if (fault) throw new Error(fault)
    if (ids.has(provider.id)) throw new Error(`provider '${provider.id}' is there twice`)
    ids.add(provider.id)
  }
  return {
    providers: value.providers as CatalogProvider[],
    presets: sanitizePresets(value.presets).map((preset) => withRegistryModels(preset, registry)),
    ...(registry ? { modelRegistry: registry } : {}),
  }
}

function parseRegistry(value: unknown): ModelRegistry {
  if (!isRecord(value) || !Array.isArray(value.models)) throw new Error('modelRegistry.models must be an array')
  const { schemaVersion, updatedAt } = value
  // A registry with a higher schema version than this code knows is refused outright and not read
  // in part. A missing version fails as well, since undefined is no integer.
  if (
    !Number.isInteger(schemaVersion) ||
    Number(schemaVersion) < 1 ||
    Number(schemaVersion) > REGISTRY_SCHEMA_VERSION
  ) {
    throw new Error(`modelRegistry.schemaVersion ${schemaVersion} is not supported`)
  }
  if (typeof updatedAt !== 'string' || Number.isNaN(Date.parse(updatedAt))) {
    throw new Error('modelRegistry.updatedAt must be a date')
  }
  return value as unknown as ModelRegistry
}

function validateProvider(provider: unknown): string | undefined {
  if (!isRecord(provider) || !isProviderId(provider.id)) return 'a provider has no valid id'
  const { id, name, agents, routing } = provider
  if (typeof name !== 'string' || !name.trim() || name.length > 128) return `provider '${id}' name invalid`
  if (!Array.isArray(agents) || !agents.every(isAgentKind)) return `provider '${id}' agents invalid`
  if (!isRecord(provider.auth) || !isRecord(provider.models) || !isRecord(routing))
    return `provider '${id}' is incomplete`
  for (const [agent, route] of Object.entries(routing)) {
    const valid =
      isAgentKind(agent) &&
      isRecord(route) &&
      typeof route.upstream === 'string' &&
      parseProviderUrl(route.upstream) &&
      typeof route.authStrategy === 'string' &&
      (route.requestPath === undefined || isProviderRequestPath(route.requestPath))
    if (!valid) return `provider '${id}' routing.${agent} invalid`
  }
  return validateProviderAccess(id, provider.access)
}

/** Presets for the official APIs need no model list of their own. */
function withRegistryModels(preset: ProviderPreset, registry: ModelRegistry | undefined): ProviderPreset {
  const routes = indexRegistry(registry)
    .entries.flatMap((entry) => entry.routes)
    .filter((route) => route.providerId === preset.catalogProviderId)
  // The codex view of a route decides for all runtimes of the preset: a model that is retired or
  // off by default there is left out of each of them. A route without a name shows its model id.
  const models = routes.flatMap((route) => {
    const { name = route.modelId, defaultEnabled, status } = routeFieldsForAgent(route, 'codex')
    return defaultEnabled === false || status === 'retired' ? [] : [{ id: route.modelId, name }]
  })
  if (!models.length) return preset
  // The registry's models stand before the spread, so a runtime that brings its own list keeps it.
  // The same list serves every runtime that has none.
  const runtimes = Object.entries(preset.runtimes).map(([agent, runtime]) => [agent, { models, ...runtime }])
  return { ...preset, runtimes: Object.fromEntries(runtimes) }
}
