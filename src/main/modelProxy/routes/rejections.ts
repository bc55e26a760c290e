/*
 * Puts into words why a request can't be served, for a model that nobody offers and for a provider
 * that is gone. Each catalog entry of the model is reduced to a reason, and the most telling
 * reason picks the sentence.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { shareIdOf } from '@marnu/maker-shared/channels/providerShares'
import { type CatalogModel, type ModelCatalog, withoutContextMark } from '@marnu/maker-shared/modelCatalog'
import { exclusiveXaiCatalogModelId } from '@marnu/model-providers/bridgedModels'
import { findModel } from './providerRouting'

const REASONS = {
  'model-disabled': (model: string) => `model "${model}" is disabled in settings`,
  'capability-model': (model: string) => `model "${model}" is not an agent chat model`,
  'model-retired': (model: string) => `model "${model}" has been retired from the catalog`,
  'payment-required': (model: string) => `model "${model}" requires paid access`,
  'exclusive-source-unavailable': (model: string) =>
    `model "${model}" requires SuperGrok (xAI) or an explicitly selected custom source; the default gateway cannot serve it`,
  unknown: (model: string) => `model "${model}" is unavailable (no connected provider offers it)`,
}

/** Why none of the connected providers serves a model. */
export function describeMissingModel(catalog: ModelCatalog, agent: AgentKind, modelId: string): string {
  // Providers that don't list the model drop out here, so an unknown model leaves an empty list
  // and ends in one of the two fallbacks.
  const known = catalog.providers.flatMap((provider) => findModel(provider, agent, modelId) ?? [])
  const reasons = known.map(reasonOf)
  const isExclusive = exclusiveXaiCatalogModelId(withoutContextMark(modelId)) !== undefined
  // The first definite reason in catalog order wins: 'unknown' followed by 'payment-required'
  // gives the sentence about paid access.
  return REASONS[
    reasons.find((reason) => reason !== 'unknown') ?? (isExclusive ? 'exclusive-source-unavailable' : 'unknown')
  ](modelId)
}

/**
 * The order decides when several hold: a retired model that is also disabled counts as disabled. A
 * model without a mode passes as a chat model.
 */
function reasonOf({ disabled, status, availability, mode }: CatalogModel): keyof typeof REASONS {
  if (disabled) return 'model-disabled'
  if (status === 'retired') return 'model-retired'
  if (availability === 'requires_payment') return 'payment-required'
  return mode && mode !== 'chat' && mode !== 'responses' ? 'capability-model' : 'unknown'
}

export const describeMissingProvider = (providerId: string): string =>
  shareIdOf(providerId)
    ? 'This provider is no longer shared with you. Choose another model.'
    : `provider "${providerId}" is unavailable; select an available provider before sending`
