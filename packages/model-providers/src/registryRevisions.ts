/*
 * Decides which of two copies of the model registry to use, by the instant of their last update
 * and, at a tie, by their content. The primary copy stays unless it is older, has an unreadable
 * date or is in conflict; identical copies therefore don't count as a fallback.
 */
import type { ModelCatalog, ModelRegistry } from '@marnu/maker-shared/modelCatalog'

type RevisionOrder = 'invalid-incoming' | 'newer' | 'older' | 'same' | 'conflict'

/** Two documents of one instant that differ are in conflict: neither can be trusted over the other. */
function compareModelRegistryRevisions(incoming: ModelRegistry, current: ModelRegistry): RevisionOrder {
  const next = Date.parse(incoming.updatedAt)
  const now = Date.parse(current.updatedAt)
  // Tested first, so when neither date can be read the answer is this one and the fallback is
  // used.
  if (Number.isNaN(next)) return 'invalid-incoming'
  if (Number.isNaN(now) || next > now) return 'newer'
  if (next < now) return 'older'
  // Both texts get the same number for the date, so two spellings of one instant, such as 12:00Z
  // and 13:00+01:00, don't make a conflict by themselves.
  const text = (registry: ModelRegistry) => canonicalJson({ ...registry, updatedAt: next })
  return text(incoming) === text(current) ? 'same' : 'conflict'
}

export interface SelectedRegistry {
  readonly registry: ModelRegistry | undefined
  readonly fromFallback: boolean
}

export function selectNewerModelRegistry(
  primary: Pick<ModelCatalog, 'modelRegistry'>,
  fallback: Pick<ModelCatalog, 'modelRegistry'>,
): SelectedRegistry {
  const [mine, other] = [primary.modelRegistry, fallback.modelRegistry]
  // With neither copy present, the registry is undefined and fromFallback is false.
  if (!mine || !other) return { registry: mine ?? other, fromFallback: !mine && !!other }
  const order = compareModelRegistryRevisions(mine, other)
  const fromFallback = order === 'older' || order === 'conflict' || order === 'invalid-incoming'
  return { registry: fromFallback ? other : mine, fromFallback }
}

/** Keys in one order, so that equal values give equal texts. */
function canonicalJson(value: unknown): string {
  // The order of items counts, unlike that of keys. An undefined item becomes null to keep its
  // place, while an undefined property is left out below.
  if (Array.isArray(value)) return `[${value.map((item) => canonicalJson(item ?? null)).join(',')}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null'
  const entries = Object.entries(value)
    .filter(([, item]) => item !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1))
  return `{${entries.map(([key, item]) => `${JSON.stringify(key)}:${canonicalJson(item)}`).join(',')}}`
}
