/*
 * Checks sync states whose shape isn't known and rebuilds them as plain maps. The small checks
 * build up to `isValidSyncState`, which takes or refuses a state as a whole, while
 * `salvageSyncState` applies the same checks entry by entry and keeps what passes. Neither check
 * alters its input. The rebuilding in `adoptDictionaryMaps` relies on checks made before it and
 * makes none itself.
 */
import { isRecord, type JsonRecord, recordOf } from '@marnu/maker-shared/records'
import { MAX_VOICE_INPUT_DICTIONARY_ENTRY_CHARS } from '@marnu/maker-shared/voice/dictionary/entries'
import { hlcNodeId, isHlcStamp, isNodeId } from './hybridClock'
import { MAX_SIGHTINGS } from './limits'
import {
  type DictionaryIncarnation,
  type DictionarySyncState,
  type DictionaryTermRecord,
  EMPTY_SYNC_STATE,
  mapDictionary,
  type SuppressedTerm,
  toDictionaryMap,
  VOICE_DICTIONARY_SYNC_VERSION,
} from './syncState'

/**
 * The largest time in milliseconds that a JavaScript date can hold.
 */
const MAX_TIME = 8.64e15

/**
 * An empty map passes, but something that isn't a record doesn't.
 */
const everyEntry = (value: unknown, isValid: (value: unknown, key: string) => boolean): boolean =>
  isRecord(value) && Object.entries(value).every(([key, entry]) => isValid(entry, key))

/**
 * NaN fails both comparisons, and so does anything below zero.
 */
const isTime = (value: unknown) => typeof value === 'number' && value >= 0 && value <= MAX_TIME
/** In UTF-16 units, of which a character has two at most. */
const isText = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= 2 * MAX_VOICE_INPUT_DICTIONARY_ENTRY_CHARS
/**
 * The count is known to be a whole number before its range is checked, which is what the cast
 * relies on.
 */
const isCounters = (value: unknown) =>
  everyEntry(value, (count, node) => isNodeId(node) && Number.isInteger(count) && isCount(count as number))
const isCount = (count: number) => count >= 0 && count <= MAX_SIGHTINGS

const isAlias = (value: unknown) =>
  isRecord(value) &&
  isText(value.text) &&
  isHlcStamp(value.textStamp) &&
  isTime(value.lastSeenAt) &&
  isCounters(value.counters)

/**
 * Every field has to be right, down to the counters of each alias. One bad alias makes the whole
 * addition invalid.
 */
export const isValidIncarnation = (value: unknown): value is DictionaryIncarnation =>
  isRecord(value) &&
  isHlcStamp(value.tag) &&
  isHlcStamp(value.textStamp) &&
  isText(value.text) &&
  (value.source === 'manual' || value.source === 'automatic') &&
  (value.stage === 'entry' || value.stage === 'candidate') &&
  isTime(value.createdAt) &&
  isTime(value.updatedAt) &&
  isCounters(value.counters) &&
  everyEntry(value.aliases, isAlias)

/**
 * An addition has to be stored under its own tag: deletions are looked up by the tag, while
 * merging and clean-up go by the key.
 */
const isRecordOfTerm = (value: unknown): value is DictionaryTermRecord =>
  isRecord(value) &&
  everyEntry(value.incarnations, (incarnation, tag) => isValidIncarnation(incarnation) && incarnation.tag === tag) &&
  everyEntry(value.tombstones, (stamp, tag) => isHlcStamp(tag) && isHlcStamp(stamp))

const isSuppressed = (value: unknown): value is SuppressedTerm =>
  isRecord(value) && isText(value.text) && isHlcStamp(value.stamp)

/**
 * A node's last change has to carry a stamp of that same node.
 */
const isOwnStamp = (stamp: unknown, node: string): stamp is string => isHlcStamp(stamp) && hlcNodeId(stamp) === node

/** Whether this is a whole state that can be merged. */
export const isValidSyncState = (value: unknown): value is DictionarySyncState =>
  isRecord(value) &&
  value.version === VOICE_DICTIONARY_SYNC_VERSION &&
  everyEntry(value.records, isRecordOfTerm) &&
  everyEntry(value.suppressed, isSuppressed) &&
  (value.mutationVector === undefined || everyEntry(value.mutationVector, isOwnStamp))

/** A state that was parsed from JSON, without inherited keys and without what nobody knows. */
export function adoptDictionaryMaps(state: DictionarySyncState): DictionarySyncState {
  // Names each field, so that unknown ones are left behind. The vector is left out when the state
  // has none.
  const { version, records, suppressed, mutationVector } = state
  return {
    version,
    records: mapDictionary(records, ({ incarnations, tombstones }) => ({
      incarnations: mapDictionary(incarnations, adoptIncarnation),
      tombstones: mapDictionary(tombstones, (stamp) => stamp),
    })),
    suppressed: mapDictionary(suppressed, ({ text, stamp }) => ({ text, stamp })),
    ...(mutationVector && { mutationVector: mapDictionary(mutationVector, (stamp) => stamp) }),
  }
}

function adoptIncarnation(given: DictionaryIncarnation): DictionaryIncarnation {
  const { tag, text, textStamp, source, stage, counters, aliases, createdAt, updatedAt } = given
  return {
    ...{ tag, text, textStamp, source, stage, createdAt, updatedAt },
    counters: mapDictionary(counters, (count) => count),
    aliases: mapDictionary(aliases, (alias) => ({
      ...{ text: alias.text, textStamp: alias.textStamp, lastSeenAt: alias.lastSeenAt },
      counters: mapDictionary(alias.counters, (count) => count),
    })),
  }
}

/** What of a stored state is whole: a fault in one record costs no other one. */
export function salvageSyncState(value: JsonRecord): DictionarySyncState {
  // Keeps or drops each entry as a whole: one faulty addition costs its term the entire record,
  // but no other term.
  const keep = <T>(map: unknown, isValid: (value: unknown, key: string) => value is T) =>
    toDictionaryMap(
      Object.entries(recordOf(map)).flatMap(([key, entry]) => (isValid(entry, key) ? [[key, entry] as const] : [])),
    )
  // The version is the current one whatever was stored, since the entries are judged by their own
  // shape.
  return adoptDictionaryMaps({
    ...EMPTY_SYNC_STATE,
    records: keep(value.records, isRecordOfTerm),
    suppressed: keep(value.suppressed, isSuppressed),
    mutationVector: keep(value.mutationVector, isOwnStamp),
  })
}
