import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogState } from '../stores/providerCatalog'

interface UsedModel {
  readonly agentKind: AgentKind
  /** Left out where nobody knows whose model it is. */
  readonly providerId?: string | null
  readonly model: string
}

/** As the catalog calls it, else its id. */
export function modelNameIn({ snapshot }: CatalogState, { agentKind, providerId, model }: UsedModel): string {
  const providers = snapshot?.providers.filter(({ id }) => providerId === undefined || id === providerId) ?? []
  const models = providers.flatMap((provider) => provider.models[agentKind] ?? [])
  return models.find(({ id }) => id === model)?.name ?? model
}
