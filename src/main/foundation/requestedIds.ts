import { createHash, randomUUID } from 'node:crypto'
import type { Caller } from './router'

/**
 * The id of what a request makes. A linked device may send its request again, also after this app has begun anew: then it
 * is the same id, by which is found what was made already.
 */
export function requestedId(caller: Caller): string {
  if (caller.kind === 'window' || !caller.requestId) return randomUUID()
  return sameIdFor([caller.deviceId, caller.requestId])
}

/** An id that is always the same for the same values. */
export function sameIdFor(values: readonly (string | number)[]): string {
  const hash = createHash('sha256').update(JSON.stringify(values)).digest('hex')
  return hash.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*$/, '$1-$2-$3-$4-$5')
}
