import type { ModelCatalog } from '@marnu/maker-shared/modelCatalog'
import { type DisableOverrides, isModelDisabled, isProviderDisabled } from '@marnu/model-providers/disableOverrides'

export interface SubagentModelSources {
  /** The saved model of Claude Code's subagents, or null. */
  readonly savedModel: () => string | null
  readonly catalog: () => Pick<ModelCatalog, 'providers'>
  readonly disabled: () => DisableOverrides
}

export type CredentialMode = 'gateway-key' | 'oauth-bearer' | 'none'

const PREFERRED_PROVIDERS: Readonly<Record<CredentialMode, string | undefined>> = {
  'gateway-key': 'pelim',
  'oauth-bearer': 'anthropic',
  none: undefined,
}

/** The saved model, when subagents can reach it on the way that their session takes. */
export function createSubagentModelResolver({ savedModel, catalog, disabled }: SubagentModelSources) {
  return (providerId?: string | null, credentialMode: CredentialMode = 'none'): string | undefined => {
    const model = savedModel()
    if (!model || (credentialMode === 'oauth-bearer' && !isAnthropicModel(model))) return undefined
    const overrides = disabled()
    const offering = catalog()
      .providers.filter(({ models }) => models['claude-code']?.some(({ id }) => id === model))
      .map(({ id }) => ({
        id,
        isDisabled: isProviderDisabled(overrides, id) || isModelDisabled(overrides, id, model),
      }))
    // Nobody lists it: the user knows a model that the catalog doesn't.
    if (!offering.length) return model
    if (providerId === undefined || providerId === null) {
      return offering.every(({ isDisabled }) => isDisabled) ? undefined : model
    }
    const parent = offering.find(({ id }) => id === (providerId || PREFERRED_PROVIDERS[credentialMode]))
    return parent && !parent.isDisabled ? model : undefined
  }
}

const isAnthropicModel = (model: string) => /^claude-/.test(model)
