import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogModel, ModelMetadata, ModelRegistry } from '@marnu/maker-shared/modelCatalog'
import { effortsForAgent } from './agentEfforts'
import { consistentModel, pickModelMetadata } from './modelMetadata'
import { costOfReferencePrice, type PriceQuery, selectReferencePrice } from './referencePrices'
import {
  matchingModelRegistryRoutes,
  type ReferencePrice,
  type RegistryFields,
  type RegistryRoute,
  routeFieldsForAgent,
} from './registry'

/** A model that only the registry knows. It must say how much the model can read. */
export function toMaterializedModel(
  route: RegistryRoute,
  agent: AgentKind,
  today: string,
): CatalogModel | { readonly reason: string } {
  const { efforts = [], defaultEffort, contextWindow, ...fields } = routeFieldsForAgent(route, agent)
  if (!contextWindow) return { reason: 'materializable route has no positive contextWindow' }
  const offered = effortsForAgent(agent, efforts)
  const price = selectReferencePrice(route.referencePrices, { date: today, currency: 'USD' })
  const { newSessionDefault } = route.entry
  return consistentModel({
    ...fields,
    id: route.modelId,
    name: fields.name ?? route.modelId,
    contextWindow,
    contextWindowVerified: true,
    efforts: offered,
    defaultEffort: defaultEffort && offered.includes(defaultEffort) ? defaultEffort : fallbackEffort(offered),
    ...(newSessionDefault.includes(agent) ? { newSessionDefault } : {}),
    ...(price ? { cost: costOfReferencePrice(price) } : {}),
  })
}

function fallbackEffort(efforts: CatalogModel['efforts']): CatalogModel['defaultEffort'] {
  return efforts.includes('high') ? 'high' : (efforts.at(-1) ?? null)
}

/** Lays what a route states over a model that is there already. */
export function applyRegistryOverlay(model: CatalogModel, fields: RegistryFields): CatalogModel {
  return consistentModel({ ...model, ...fields, ...(fields.contextWindow ? { contextWindowVerified: true } : {}) })
}

/** What the registry knows of a model when somebody else than its own provider entry offers it. */
export function registryModelMetadata(
  registry: ModelRegistry | undefined,
  providerId: string,
  modelId: string,
  agent: AgentKind,
): ModelMetadata | undefined {
  const [route] = matchingModelRegistryRoutes(registry, providerId, [modelId])
  if (!route) return undefined
  const { sortOrder: _, ...metadata } = pickModelMetadata(routeFieldsForAgent(route, agent))
  return metadata.efforts ? { ...metadata, efforts: effortsForAgent(agent, metadata.efforts) } : metadata
}

/** The list price of a model in the size that most requests have. */
export function registryModelPrice(
  registry: ModelRegistry | undefined,
  catalogProviderId: string,
  modelId: string,
  query: PriceQuery,
): ReferencePrice | undefined {
  const [route] = matchingModelRegistryRoutes(registry, catalogProviderId, [modelId])
  return route && selectReferencePrice(route.referencePrices, query)
}
