import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import type { Secrets } from '../accounts'

const SECRET = 'voice-asr'

export type VoiceSecrets = Pick<Secrets, 'read' | 'write' | 'remove'> & {
  /** The key that the user has entered for a model provider at this origin. */
  readonly keyOfProvider: (origin: string) => string | null
}

/** Keys by the origin for which they were entered. They are read for no other. */
export function createServiceKeys({ read, write, remove, keyOfProvider }: VoiceSecrets) {
  const stored = () => parseJsonRecord(read(SECRET)) ?? {}
  function storedFor(addresses: readonly string[]) {
    const origins = new Set(addresses.map((address) => new URL(address).origin))
    return Object.fromEntries(Object.entries(stored()).filter(([origin]) => origins.has(origin)))
  }
  return {
    /** Whoever uses models of the same server already needs no second key. */
    of: (address: string): string | null => {
      const { origin } = new URL(address)
      return textOf(stored()[origin]) ?? keyOfProvider(origin.replace(/^ws/, 'http'))
    },
    /** Keeps a new key and those of the other addresses that are named. False when it can't be kept encrypted. */
    keep: (address: string, key: string, others: readonly string[]): boolean =>
      write(SECRET, JSON.stringify({ ...storedFor(others), [new URL(address).origin]: key })),
    /** Forgets the keys of all other addresses. */
    keepOnly(addresses: readonly string[]): void {
      const kept = storedFor(addresses)
      // What can't be written anew can only go as a whole.
      if (!Object.keys(kept).length || !write(SECRET, JSON.stringify(kept))) remove(SECRET)
    },
  }
}
