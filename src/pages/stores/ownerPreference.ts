import { appSession } from './appSession'
import { LocalPreference } from './LocalPreference'

/** A preference of which each data owner has one: the answer gives that of the current owner. */
export function ownerPreference<Value>(name: string, parse: (stored: unknown) => Value): () => LocalPreference<Value> {
  const byOwner = new Map<string, LocalPreference<Value>>()
  return () => {
    const owner = appSession.getSnapshot().dataOwnerId ?? 'signed-out'
    if (owner === 'local' && !byOwner.has(owner)) inheritFormer(`marnu.${name}`, `marnu.${name}.${owner}`)
    const preference = byOwner.get(owner) ?? new LocalPreference(`marnu.${name}.${owner}`, parse)
    byOwner.set(owner, preference)
    return preference
  }
}

/** The local owner has what was stored before each owner had his own. */
function inheritFormer(formerKey: string, key: string): void {
  const former = localStorage.getItem(formerKey)
  if (former === null) return
  try {
    if (localStorage.getItem(key) === null) localStorage.setItem(key, former)
    localStorage.removeItem(formerKey)
  } catch {
    // A full storage: the next start tries again.
  }
}
