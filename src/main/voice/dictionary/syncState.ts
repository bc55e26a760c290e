import type { HlcStamp } from './hybridClock'

// The state that computers exchange and merge. Nothing in it is ever changed in place.

export const VOICE_DICTIONARY_SYNC_VERSION = 1

/** Has no inherited keys: the user's words and what other computers send can be called "constructor". */
export type DictionaryMap<T> = { readonly [key: string]: T }

/** How often a node has seen something. Only that node raises its count. */
export type SightingCounters = DictionaryMap<number>

export interface DictionaryAliasState {
  readonly text: string
  readonly textStamp: HlcStamp
  readonly counters: SightingCounters
  readonly lastSeenAt: number
}

/** One addition of a term. Several computers can have added the same. */
export interface DictionaryIncarnation {
  readonly tag: HlcStamp
  readonly text: string
  readonly textStamp: HlcStamp
  readonly source: 'manual' | 'automatic'
  /** A candidate was seen too seldom to count as one of the user's words. */
  readonly stage: 'entry' | 'candidate'
  readonly counters: SightingCounters
  readonly aliases: DictionaryMap<DictionaryAliasState>
  readonly createdAt: number
  readonly updatedAt: number
}

export interface DictionaryTermRecord {
  readonly incarnations: DictionaryMap<DictionaryIncarnation>
  /** Additions that were deleted, by their tags, with the time of that. */
  readonly tombstones: DictionaryMap<HlcStamp>
}

export interface SuppressedTerm {
  readonly text: string
  readonly stamp: HlcStamp
}

export interface DictionarySyncState {
  readonly version: number
  readonly records: DictionaryMap<DictionaryTermRecord>
  /** What was learned and then deleted by the user. It is never learned again. */
  readonly suppressed: DictionaryMap<SuppressedTerm>
  /** The last change of each node. */
  readonly mutationVector?: DictionaryMap<HlcStamp>
}

export function toDictionaryMap<T>(entries: Iterable<readonly [string, T]>): Record<string, T> {
  const map: Record<string, T> = Object.create(null)
  for (const [key, value] of entries) map[key] = value
  return map
}

export const withEntry = <T>(map: DictionaryMap<T>, key: string, value: T): DictionaryMap<T> =>
  Object.assign(Object.create(null), map, toDictionaryMap([[key, value]]))

export const mapDictionary = <T, U>(map: DictionaryMap<T>, change: (value: T, key: string) => U): DictionaryMap<U> =>
  toDictionaryMap(Object.entries(map).map(([key, value]) => [key, change(value, key)]))

export const EMPTY_SYNC_STATE: DictionarySyncState = {
  version: VOICE_DICTIONARY_SYNC_VERSION,
  records: toDictionaryMap([]),
  suppressed: toDictionaryMap([]),
}

export const listLiveIncarnations = ({ incarnations, tombstones }: DictionaryTermRecord) =>
  Object.values(incarnations).filter(({ tag }) => tombstones[tag] === undefined)

export const readCounterTotal = (counters: SightingCounters): number =>
  Object.values(counters).reduce((sum, count) => sum + count, 0)

/** Additions can differ in their spelling: the last one that was written counts. */
export const textOfIncarnations = (incarnations: readonly DictionaryIncarnation[]): string =>
  incarnations.reduce((latest, one) => (one.textStamp > latest.textStamp ? one : latest), {
    text: '',
    textStamp: '',
  }).text
