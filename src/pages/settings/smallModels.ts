/** Stands for no model in a choice. */
export const NO_MODEL = 'none'

/**
 * The list once `chosen` takes the place of `before`, the model that the user saw there. Another window may have changed
 * the list since. Without a model in a place, nobody comes after it.
 */
export function withChoice(models: readonly string[], before: string | undefined, chosen: string): readonly string[] {
  const found = before === undefined ? -1 : models.indexOf(before)
  const place = found < 0 ? models.length : found
  if (chosen === NO_MODEL) return found < 0 ? models : models.slice(0, place)
  if (models.includes(chosen)) return models
  return [...models.slice(0, place), chosen, ...models.slice(place + 1)]
}
