/** What the user has switched off. A model's key is the provider id, a colon and the model id. */
export interface DisableOverrides {
  readonly disabledProviders: Readonly<Record<string, true>>
  readonly disabledModels: Readonly<Record<string, true>>
}

export const modelDisableKey = (providerId: string, modelId: string) => `${providerId}:${modelId}`

export function isProviderDisabled(overrides: DisableOverrides, providerId: string): boolean {
  return Object.hasOwn(overrides.disabledProviders, providerId)
}

export function isModelDisabled(overrides: DisableOverrides, providerId: string, modelId: string): boolean {
  return Object.hasOwn(overrides.disabledModels, modelDisableKey(providerId, modelId))
}

export const bareModelId = (modelId: string) => modelId.slice(modelId.lastIndexOf('/') + 1)

export function isUniqueBareId(bare: string, modelIds: readonly string[]): boolean {
  return new Set(modelIds.filter((id) => bareModelId(id) === bare)).size === 1
}
