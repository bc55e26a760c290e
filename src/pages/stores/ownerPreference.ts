import { appSession } from './appSession'
import { LocalPreference } from './LocalPreference'

/** A preference of which each data owner has one: the answer gives that of the current owner. */
export function ownerPreference<Value>(name: string, parse: (stored: unknown) => Value): () => LocalPreference<Value> {
  const byOwner = new Map<string, LocalPreference<Value>>()
  return () => {
    const owner = appSession.getSnapshot().dataOwnerId ?? 'signed-out'
    const preference = byOwner.get(owner) ?? new LocalPreference(`marnu.${name}.${owner}`, parse)
    byOwner.set(owner, preference)
    return preference
  }
}
