import { canonicalModelFamilyKey } from '@marnu/maker-shared/modelFamilies'

/** The model under the name that another provider has for it. */
export function findSameModel<T extends { readonly id: string }>(
  models: readonly T[] | undefined,
  modelId: string,
): T | undefined {
  const wanted = canonicalModelFamilyKey(modelId)
  return models?.find(({ id }) => id === modelId) ?? models?.find(({ id }) => canonicalModelFamilyKey(id) === wanted)
}
