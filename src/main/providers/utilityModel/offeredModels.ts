import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ProviderView } from '@marnu/maker-shared/channels/providers'
import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import { isLoopbackProviderUrl } from '@marnu/model-providers/addresses'
import { effectiveSourceIdForModel, isModelSelectableForNewRoute } from '@marnu/model-providers/modelSelection'
import { isModelShown, modelVisibilityKey } from '@marnu/model-providers/modelVisibility'
import type { ModelRoute } from './modelRefs'
import { chooseSmallModel } from './smallModel'
import type { SessionModel } from './types'

/** Shown or hidden by the user's word, by visibility key. */
export type Visibility = Readonly<Record<string, boolean>>

interface Offer {
  readonly provider: ProviderView
  readonly agentKind: AgentKind
  readonly models: readonly CatalogModel[]
}

export interface OfferedModel extends ModelRoute {
  readonly provider: ProviderView
  readonly entry: CatalogModel
}

/** What the user works on is no business of those whose provider serves another session. */
const isOwn = ({ source }: ProviderView) => source !== 'shared'

/** Every model that a small job may go to now, in the user's order of providers. */
export const listOfferedModels = (providers: readonly ProviderView[], visibility: Visibility): OfferedModel[] =>
  providers.filter(isOwn).flatMap((provider) => {
    const [offer] = offersOf(provider, visibility)
    return offer ? offer.models.map((entry) => offered(offer, entry)) : []
  })

export function findOfferedModel(
  providers: readonly ProviderView[],
  visibility: Visibility,
  { providerId, agentKind, model }: ModelRoute,
): OfferedModel | undefined {
  const provider = providers.find(({ id }) => id === providerId)
  const offer = provider && offersOf(provider, visibility).find((one) => one.agentKind === agentKind)
  const entry = offer?.models.find(({ id }) => id === model)
  return offer && entry && offered(offer, entry)
}

/** What a session is about is told to its own provider only. Without a session, the first provider that can will do. */
export function findSmallModel(
  providers: readonly ProviderView[],
  visibility: Visibility,
  session: SessionModel | undefined,
): OfferedModel | undefined {
  const unshared = providers.filter(isOwn)
  const ownId =
    session && (session.providerId ?? effectiveSourceIdForModel(unshared, null, session.model, session.agentKind))
  for (const provider of session ? providers.filter(({ id }) => id === ownId) : unshared) {
    const [offer] = offersOf(provider, visibility, session?.agentKind)
    if (!offer) continue
    const own = offer.models.find(({ id }) => id === session?.model)
    // A computer at home would have to put its model away for another one.
    const isLocal = isLoopbackProviderUrl(provider.routing[offer.agentKind]?.upstream)
    const entry = isLocal && own ? own : chooseSmallModel(offer.models, own?.id)
    if (entry) return offered(offer, entry)
  }
  return undefined
}

const offered = ({ provider, agentKind }: Offer, entry: CatalogModel): OfferedModel => ({
  providerId: provider.id,
  agentKind,
  model: entry.id,
  provider,
  entry,
})

/** By agent, since each has its own way to a provider. */
function offersOf(provider: ProviderView, visibility: Visibility, preferred?: AgentKind): Offer[] {
  const { id, agents, connected, suspended, loginRefused, auth, source, routing } = provider
  // Only Claude Code itself may use a Claude subscription.
  if (!connected || suspended || loginRefused || auth.native === 'claude') return []
  const isHidden = (model: string) => agents.some((agent) => visibility[modelVisibilityKey(agent, id, model)] === false)
  const isShown = (agent: AgentKind, model: CatalogModel) =>
    !isHidden(model.id) && isModelShown(visibility, id, agent, model)
  const inOrder = [...new Set([...(preferred ? [preferred] : []), ...AGENT_KINDS])]
  return inOrder.flatMap((agentKind) => {
    const route = routing[agentKind]
    if (!agents.includes(agentKind) || !route?.upstream || route.disabled) return []
    if (route.authStrategy === 'oauth-passthrough') return []
    const models = (provider.models[agentKind] ?? []).filter(
      (model) => isModelSelectableForNewRoute(model, { userProvider: source === 'user' }) && isShown(agentKind, model),
    )
    return models.length ? [{ provider, agentKind, models }] : []
  })
}
