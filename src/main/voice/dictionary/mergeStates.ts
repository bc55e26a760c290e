/*
 * Joins two dictionary states into one without changing either. `mergeDictionaryStates` goes down
 * through records, incarnations and aliases, and at each level `join` takes over what one side has
 * and merges what both have. Texts go by their stamp, counts and times by the larger or smaller
 * value. `findMaxHlc` walks over the stamps of a state, so that a clock can be set past them.
 */
import { type HlcStamp, maxHlc } from './hybridClock'
import {
  type DictionaryAliasState,
  type DictionaryIncarnation,
  type DictionaryMap,
  type DictionarySyncState,
  type DictionaryTermRecord,
  type SightingCounters,
  type SuppressedTerm,
  toDictionaryMap,
} from './syncState'

// Each merge gives the same in either order, in any grouping, and with what was merged before. By that computers that have
// heard of the same changes hold the same.

function join<T>(a: DictionaryMap<T>, b: DictionaryMap<T>, merge: (a: T, b: T) => T): DictionaryMap<T> {
  // Starts from a copy, since `a` may be the stored state, which is still compared with the
  // result.
  const joined = toDictionaryMap(Object.entries(a))
  for (const [key, value] of Object.entries(b)) {
    const known = joined[key]
    joined[key] = known === undefined ? value : merge(known, value)
  }
  return joined
}

export function mergeDictionaryStates(a: DictionarySyncState, b: DictionarySyncState): DictionarySyncState {
  return {
    version: a.version,
    records: join(a.records, b.records, mergeRecord),
    suppressed: join(a.suppressed, b.suppressed, mergeSuppressed),
    mutationVector: join(a.mutationVector ?? {}, b.mutationVector ?? {}, maxHlc),
  }
}

/**
 * An incarnation stays even when the other side has a tombstone for it; both are kept side by
 * side, and merging does not decide what is live.
 */
export const mergeRecord = (a: DictionaryTermRecord, b: DictionaryTermRecord): DictionaryTermRecord => ({
  incarnations: join(a.incarnations, b.incarnations, mergeIncarnation),
  tombstones: join(a.tombstones, b.tombstones, maxHlc),
})

/** Both are copies of one addition. */
export const mergeIncarnation = (a: DictionaryIncarnation, b: DictionaryIncarnation): DictionaryIncarnation => ({
  tag: a.tag,
  ...laterText(a, b),
  source: a.source === 'manual' ? a.source : b.source,
  stage: a.stage === 'entry' ? a.stage : b.stage,
  counters: mergeCounters(a.counters, b.counters),
  aliases: mergeAliasMaps(a.aliases, b.aliases),
  createdAt: Math.min(a.createdAt, b.createdAt),
  updatedAt: Math.max(a.updatedAt, b.updatedAt),
})

export const mergeAliasMaps = (a: DictionaryMap<DictionaryAliasState>, b: DictionaryMap<DictionaryAliasState>) =>
  join(a, b, (one, other) => ({
    ...laterText(one, other),
    counters: mergeCounters(one.counters, other.counters),
    lastSeenAt: Math.max(one.lastSeenAt, other.lastSeenAt),
  }))

/**
 * Takes the larger count for each key, not the sum, as both copies may include the same sightings.
 * {a: 3} and {a: 5, b: 2} give {a: 5, b: 2}, and merging again changes nothing.
 */
const mergeCounters = (a: SightingCounters, b: SightingCounters) => join(a, b, Math.max)

const mergeSuppressed = (a: SuppressedTerm, b: SuppressedTerm): SuppressedTerm => {
  // Gives the stamp the name that `laterText` expects, and the return gives it back its own.
  const { text, textStamp } = laterText({ ...a, textStamp: a.stamp }, { ...b, textStamp: b.stamp })
  return { text, stamp: textStamp }
}

interface StampedText {
  readonly text: string
  readonly textStamp: HlcStamp
}

/** The last writer wins. */
function laterText(a: StampedText, b: StampedText): StampedText {
  // With equal stamps the greater text wins, whichever side it is on: 'Pelym' over 'Pelim'.
  // Preferring `a` would leave two computers with different texts.
  const isFirst = a.textStamp === b.textStamp ? a.text >= b.text : a.textStamp > b.textStamp
  const { text, textStamp } = isFirst ? a : b
  return { text, textStamp }
}

/**
 * Any new place for stamps in the state has to be added here, or a clock could fall behind a
 * change it has seen.
 */
function* stampsIn({ records, suppressed, mutationVector = {} }: DictionarySyncState): Iterable<HlcStamp> {
  for (const { incarnations, tombstones } of Object.values(records)) {
    for (const { tag, textStamp, aliases } of Object.values(incarnations)) {
      yield tag
      yield textStamp
      for (const alias of Object.values(aliases)) yield alias.textStamp
    }
    yield* Object.values(tombstones)
  }
  for (const { stamp } of Object.values(suppressed)) yield stamp
  yield* Object.values(mutationVector)
}

/**
 * Undefined for a state without stamps, which `advanceHlc` takes as no reason to move the clock.
 */
export function findMaxHlc(state: DictionarySyncState): HlcStamp | undefined {
  let latest: HlcStamp | undefined
  for (const stamp of stampsIn(state)) latest = latest === undefined ? stamp : maxHlc(latest, stamp)
  return latest
}
