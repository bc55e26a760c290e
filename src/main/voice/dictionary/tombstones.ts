/*
 * Drops expired deletions and removed aliases from a sync state. A first look finds out whether
 * anything has expired at all. Only then are the records rebuilt, with moved additions first
 * taking over the aliases of those they came from. Callers can tell by the identity of the result
 * whether anything went.
 */
import { createMovedAliasResolver, gcExpiredRemovedAliases, isRemovalKey } from './aliasCounts'
import { hlcWallMs } from './hybridClock'
import { type DictionarySyncState, mapDictionary, toDictionaryMap } from './syncState'

/** Forgets deletions that all computers have heard of by now. The same state when there are none. */
export function gcTombstones(
  state: DictionarySyncState,
  { nowMs, ttlMs }: { readonly nowMs: number; readonly ttlMs: number },
): DictionarySyncState {
  const cutoffMs = nowMs - ttlMs
  // A stamp exactly at the cutoff is still kept.
  const isOld = (stamp: string | undefined) => stamp !== undefined && hlcWallMs(stamp) < cutoffMs
  const hasOld = Object.values(state.records).some(
    ({ tombstones, incarnations }) =>
      Object.values(tombstones).some(isOld) ||
      Object.values(incarnations).some(({ aliases }) =>
        Object.entries(aliases).some(([key, { textStamp }]) => isRemovalKey(key) && isOld(textStamp)),
      ),
  )
  if (!hasOld) return state
  // Made from the whole state before anything goes, because moved aliases are looked up in
  // additions that may be dropped below.
  const resolve = createMovedAliasResolver(state)
  let isSmaller = false
  const records = Object.entries(state.records).map(([key, record]) => {
    const tombstones = toDictionaryMap(Object.entries(record.tombstones).filter(([, stamp]) => !isOld(stamp)))
    const hasLost = Object.keys(tombstones).length < Object.keys(record.tombstones).length
    // An addition goes together with its expired deletion. If only the deletion went, the addition
    // would be live again.
    const left = Object.entries(record.incarnations).filter(([tag]) => !isOld(record.tombstones[tag]))
    const incarnations = mapDictionary(toDictionaryMap(left), (incarnation) => {
      // What it was moved from may go now.
      const whole = resolve(key, incarnation)
      const aliases = gcExpiredRemovedAliases(whole, cutoffMs)
      isSmaller ||= aliases !== whole
      return { ...incarnation, aliases }
    })
    isSmaller ||= hasLost
    return [key, { incarnations, tombstones }] as const
  })
  if (!isSmaller) return state
  const isLeft = (map: object) => Object.keys(map).length > 0
  return {
    ...state,
    records: toDictionaryMap(
      records.filter(([, { incarnations, tombstones }]) => isLeft(incarnations) || isLeft(tombstones)),
    ),
  }
}
