import type { ProviderView } from '@marnu/maker-shared/channels'
import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import { connectedProvidersForAgent, isModelSelectableForNewRoute } from '@marnu/model-providers/modelSelection'
import { isModelShown } from '@marnu/model-providers/modelVisibility'

/** A model that Codex may give to a subagent. */
export interface SubagentModel {
  readonly providerId: string
  readonly model: CatalogModel
}

/** Codex reads about all of them with every request. */
const MAX_MODELS = 12

/**
 * Those that the user works with, of every provider that the proxy reaches: the first of each, then the second of each. The
 * session's own provider comes first, and serves what several have.
 */
export function selectSubagentModels(
  providers: readonly ProviderView[],
  visibility: Readonly<Record<string, boolean>>,
  sessionProviderId: string | null,
): readonly SubagentModel[] {
  const reached = connectedProvidersForAgent(providers, 'codex').filter(
    ({ id, source, loginRefused, routing }) =>
      !loginRefused &&
      routing.codex?.authStrategy !== 'oauth-passthrough' &&
      (source !== 'shared' || id === sessionProviderId),
  )
  const inOrder = reached.toSorted((a, b) => Number(b.id === sessionProviderId) - Number(a.id === sessionProviderId))
  const ranked = inOrder.flatMap(({ id: providerId, source, models }) =>
    (models.codex ?? [])
      .filter(
        (model) =>
          isModelShown(visibility, providerId, 'codex', model) &&
          isModelSelectableForNewRoute(model, { userProvider: source === 'user' }),
      )
      .map((model, rank) => ({ providerId, model, rank })),
  )
  const firstOfEach = new Map<string, (typeof ranked)[number]>()
  for (const one of ranked) if (!firstOfEach.has(one.model.id)) firstOfEach.set(one.model.id, one)
  return [...firstOfEach.values()].sort((a, b) => a.rank - b.rank).slice(0, MAX_MODELS)
}
