/*
 * Flattens the models of connected providers into one list with an entry for each agent that can
 * use them. Models that can't be chosen for a new route are left out, but hidden ones stay, marked
 * by visible.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogModel, CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { isModelSelectableForNewRoute } from './modelSelection'

export interface GhostAgentModel extends Pick<CatalogModel, 'id' | 'name' | 'efforts' | 'defaultEffort'> {
  readonly agent: AgentKind
  readonly providerId: string
  readonly providerName: string
  readonly visible: boolean
}

type ConnectedProvider = Pick<CatalogProvider, 'id' | 'name' | 'source' | 'models'> & { readonly connected: boolean }

/** The models that a ghost may ask for. */
export function projectGhostAgentModels(
  providers: readonly ConnectedProvider[],
  agents: readonly AgentKind[],
  visibilityOf: (agent: AgentKind, providerId: string, modelId: string) => boolean | undefined,
): { readonly ok: true; readonly models: readonly GhostAgentModel[] } {
  // The fixed list sets the order, whatever order the caller uses, and an agent named twice still
  // appears once.
  const order = (['codex', 'claude-code', 'pi'] as const).filter((agent) => agents.includes(agent))
  // Within an agent the providers keep their order. An answer from visibilityOf wins, even false;
  // on undefined, defaultEnabled decides, which counts as true when missing.
  const models = order.flatMap((agent) =>
    providers
      .filter(({ connected }) => connected)
      .flatMap((provider) =>
        (provider.models[agent] ?? [])
          .filter((model) => isModelSelectableForNewRoute(model, { userProvider: provider.source === 'user' }))
          .map(({ id, name, efforts, defaultEffort, defaultEnabled = true }) => ({
            visible: visibilityOf(agent, provider.id, id) ?? defaultEnabled,
            id,
            name,
            agent,
            providerId: provider.id,
            providerName: provider.name,
            efforts,
            defaultEffort: defaultEffort ?? null,
          })),
      ),
  )
  return { ok: true, models }
}
