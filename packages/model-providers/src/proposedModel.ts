import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogModel, ProviderAccess } from '@marnu/maker-shared/modelCatalog'

/** A model under the agent that would run it. */
export interface ModelOffer {
  readonly agent: AgentKind
  readonly model: CatalogModel
}

interface ProviderOffers<Offer> {
  readonly provider: { readonly access?: ProviderAccess }
  readonly offers: readonly Offer[]
}

/** With what to begin while the user has no model of his own: what the catalog marks, else the first of its provider. */
export function proposeModel<Offer extends ModelOffer>(groups: readonly ProviderOffers<Offer>[]): Offer | undefined {
  // What is paid for anyway goes first.
  const isPaid = ({ provider }: ProviderOffers<Offer>) => provider.access?.kind === 'subscription'
  const byProvider = groups.toSorted((a, b) => Number(isPaid(b)) - Number(isPaid(a))).map(({ offers }) => offers)
  const marked = byProvider.flat().find(({ agent, model }) => model.newSessionDefault?.includes(agent))
  const rank = ({ model }: Offer) => model.sortOrder ?? Number.POSITIVE_INFINITY
  const first = byProvider.find((offers) => offers.length > 0) ?? []
  return (
    marked ??
    first.reduce<Offer | undefined>((best, offer) => (best && rank(best) <= rank(offer) ? best : offer), undefined)
  )
}
