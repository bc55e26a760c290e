import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogModel, ProviderRouting } from '@marnu/maker-shared/modelCatalog'
import { canonicalModelFamilyKey } from '@marnu/maker-shared/modelFamilies'

interface Provider {
  readonly agents: readonly AgentKind[]
  readonly routing: Readonly<Partial<Record<AgentKind, Partial<ProviderRouting>>>>
  readonly models: Readonly<Partial<Record<AgentKind, readonly CatalogModel[]>>>
}

/** Agents take some logins past the app, and nobody can step in for those. */
export const isReplaceable = ({ authStrategy, disabled }: Partial<ProviderRouting> = {}): boolean =>
  authStrategy !== undefined && authStrategy !== 'oauth-passthrough' && !disabled

/** The models with which one provider can stand in for the other, by their ids there. */
export function sharedModels(provider: Provider, other: Provider): readonly string[] {
  const shared = provider.agents.flatMap((agent) => {
    if (!isReplaceable(provider.routing[agent]) || !isReplaceable(other.routing[agent])) return []
    const offered = new Set(usable(other.models[agent]).map(({ id }) => canonicalModelFamilyKey(id)))
    const own = usable(provider.models[agent]).map(({ id }) => id)
    return own.filter((id) => offered.has(canonicalModelFamilyKey(id)))
  })
  return [...new Set(shared)]
}

const usable = (models: readonly CatalogModel[] = []) => models.filter(({ disabled }) => !disabled)
