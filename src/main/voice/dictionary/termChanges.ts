/*
 * Turns what the user does and what was learned into new sync states. Each operation works on a
 * draft inside `change`, and taking a stamp there is what makes it count as a change. Records are
 * found by the key of their text, and a deletion marks the tags of the live additions instead of
 * removing them, so that it can be merged. Learning runs three steps, count, promote and prune,
 * each of which gets the state and clock of the one before. Callers have to keep the returned
 * clock together with the returned state, or later stamps could repeat.
 */
import { dictionaryTermKey, normalizeDictionaryTermText } from '@marnu/maker-shared/voice/dictionary/entries'
import type { DictionaryLearningAction } from '../types'
import {
  buildAliases,
  countSighting,
  createMovedAliasResolver,
  type MovedAliasResolver,
  mergeLiveAliases,
  removeAlias,
} from './aliasCounts'
import { deriveMoveTag, type HlcClock, type HlcStamp, tickHlc } from './hybridClock'
import { DICTIONARY_CANDIDATE_PROMOTION_COUNT, MAX_AUTOMATIC_CANDIDATE_RECORDS } from './limits'
import { mergeRecord } from './mergeStates'
import {
  type DictionaryIncarnation,
  type DictionarySyncState,
  type DictionaryTermRecord,
  listLiveIncarnations,
  mapDictionary,
  readCounterTotal,
  type SuppressedTerm,
  textOfIncarnations,
  toDictionaryMap,
  withEntry,
} from './syncState'

/**
 * Without a change, the state and the clock are the same objects that were given.
 */
export interface DictionaryMutationResult {
  readonly state: DictionarySyncState
  readonly clock: HlcClock
  readonly changed: boolean
}

export type DictionaryMutation = (state: DictionarySyncState, clock: HlcClock) => DictionaryMutationResult

interface Draft {
  /**
   * The two maps are shallow copies. Keys may be assigned, but the values are shared with the old
   * state and have to be replaced whole.
   */
  readonly records: Record<string, DictionaryTermRecord>
  readonly suppressed: Record<string, SuppressedTerm>
  readonly nodeId: string
  /** Each change takes one; whoever takes none has changed nothing. */
  stamp(): HlcStamp
}

function change(
  state: DictionarySyncState,
  clock: HlcClock,
  nowMs: number,
  act: (draft: Draft) => void,
): DictionaryMutationResult {
  const { nodeId } = clock
  // The copies inherit no keys, so looking up a word like "constructor" finds only what was
  // stored.
  const records = toDictionaryMap(Object.entries(state.records))
  const suppressed = toDictionaryMap(Object.entries(state.suppressed))
  let ticked: ReturnType<typeof tickHlc> | undefined
  act({
    ...{ records, suppressed, nodeId },
    stamp() {
      // A second stamp goes on from the clock of the first, so several changes in one call get
      // stamps that ascend.
      ticked = tickHlc(ticked?.clock ?? clock, nowMs)
      return ticked.stamp
    },
  })
  if (!ticked) return { state, clock, changed: false }
  // Only the last stamp of the call is noted, under this node. The entries of other nodes stay as
  // they are.
  const mutationVector = withEntry(state.mutationVector ?? {}, nodeId, ticked.stamp)
  return { state: { ...state, records, suppressed, mutationVector }, clock: ticked.clock, changed: true }
}

const EMPTY_RECORD: DictionaryTermRecord = { incarnations: toDictionaryMap([]), tombstones: toDictionaryMap([]) }

const isManual = ({ source }: DictionaryIncarnation) => source === 'manual'
const isEntry = ({ stage }: DictionaryIncarnation) => stage === 'entry'

function createIncarnation(
  tag: HlcStamp,
  text: string,
  kind: Pick<DictionaryIncarnation, 'source' | 'stage'>,
  nodeId: string,
  nowMs: number,
): DictionaryIncarnation {
  // Being added counts as the first sighting, by this node.
  const counters = toDictionaryMap([[nodeId, 1]])
  return {
    ...{ tag, text, textStamp: tag, ...kind, counters, aliases: toDictionaryMap([]) },
    ...{ createdAt: nowMs, updatedAt: nowMs },
  }
}

/**
 * Replaces an addition that has the same tag and otherwise puts it beside the others. The
 * deletions are kept, and the given record isn't touched, so it can be used to reduce over a list.
 */
const withIncarnation = (record: DictionaryTermRecord | undefined, incarnation: DictionaryIncarnation) => ({
  ...(record ?? EMPTY_RECORD),
  incarnations: withEntry(record?.incarnations ?? {}, incarnation.tag, incarnation),
})

/** What the user has added by hand already stays as it is. */
export const addManualEntries = (
  state: DictionarySyncState,
  clock: HlcClock,
  { texts, nowMs }: { readonly texts: readonly string[]; readonly nowMs: number },
): DictionaryMutationResult =>
  change(state, clock, nowMs, ({ records, nodeId, stamp }) => {
    for (const given of texts) {
      const text = normalizeDictionaryTermText(given)
      const key = dictionaryTermKey(text)
      const record = records[key]
      // A learned addition or a candidate doesn't stand in the way: the manual one is put beside
      // it. A text given twice is added once, as the second finds the first in the draft.
      const isThere = record && listLiveIncarnations(record).some((one) => isManual(one) && isEntry(one))
      if (!key || isThere) continue
      const kind = { source: 'manual', stage: 'entry' } as const
      // The stamp is taken only here, so skipped texts leave the state unchanged. A suppression of
      // the term stays, but `learnTerms` passes over it while a manual addition is live.
      records[key] = withIncarnation(record, createIncarnation(stamp(), text, kind, nodeId, nowMs))
    }
  })

interface TermEdit {
  /** Null for a new one. */
  readonly termKey: string | null
  /**
   * When its key differs from `termKey`, the edit is a move to another record.
   */
  readonly text: string
  /** All that it shall have. */
  readonly aliases: readonly string[]
  readonly nowMs: number
}

/** Writes a term as the user wants it. What was learned is theirs from then on. */
export function editTerm(state: DictionarySyncState, clock: HlcClock, edit: TermEdit): DictionaryMutationResult {
  const { nowMs } = edit
  const text = normalizeDictionaryTermText(edit.text)
  const key = dictionaryTermKey(text)
  // A text without a key can't be stored, so nothing happens, not even to the term that was to be
  // edited.
  if (!key) return { state, clock, changed: false }
  return change(state, clock, nowMs, ({ records, nodeId, stamp: nextStamp }) => {
    // One stamp serves the whole edit: the new spelling, the aliases, the deletions of a move and
    // the tag of a new term.
    const stamp = nextStamp()
    const oldKey = edit.termKey ?? key
    const record = records[oldKey] ?? EMPTY_RECORD
    const known = listLiveIncarnations(record)
    const kind = { source: 'manual', stage: 'entry' } as const
    // An unknown or wholly deleted term is written as a new addition.
    const live = known.length ? known : [createIncarnation(stamp, text, kind, nodeId, nowMs)]
    const aliases = editAliases(oldKey, live, edit.aliases, createMovedAliasResolver(state))
    // All live additions get the same text and lose the same aliases, or one of them would still
    // show what was taken out. New aliases go to the first one only, so that they aren't counted
    // once per addition.
    const edited = live.map((one, index): DictionaryIncarnation => {
      const left = aliases.removed.reduce((map, alias) => removeAlias(map, aliases.of(one), alias, stamp), one.aliases)
      return {
        ...{ ...one, ...kind, updatedAt: Math.max(one.updatedAt, nowMs) },
        ...(one.text === text ? {} : { text, textStamp: stamp }),
        aliases: buildAliases(left, index ? [] : aliases.added, nodeId, stamp, nowMs),
      }
    })
    if (key === oldKey) {
      records[key] = edited.reduce(withIncarnation, record)
      return
    }
    const tombstones = edited.map(({ tag }) => [tag, stamp] as const)
    // The old additions stay in the record under their deletions, where the aliases of a moved
    // term can still be looked up. Earlier deletions are assigned last and keep their stamps.
    records[oldKey] = { ...record, tombstones: Object.assign(toDictionaryMap(tombstones), record.tombstones) }
    // The new tag depends only on the old tag and the new key, so the same rename on two computers
    // gives one addition.
    const moved = edited.map((one) => ({ ...one, tag: deriveMoveTag(one.tag, key) }))
    // The new name can have a record already, whose additions and deletions must survive.
    records[key] = mergeRecord(records[key] ?? EMPTY_RECORD, moved.reduce(withIncarnation, EMPTY_RECORD))
  })
}

/** What the user has taken out of the list of aliases, and what they have added to it. */
function editAliases(
  termKey: string,
  live: readonly DictionaryIncarnation[],
  wanted: readonly string[],
  resolve: MovedAliasResolver,
) {
  const there = new Set(
    mergeLiveAliases(termKey, live, Number.POSITIVE_INFINITY, resolve).map(({ text }) => dictionaryTermKey(text)),
  )
  // Of two spellings with one key, the later one wins. An alias that is there already is neither
  // removed nor added, so a different spelling of it changes nothing.
  const texts = new Map(wanted.map(normalizeDictionaryTermText).map((text) => [dictionaryTermKey(text), text]))
  return {
    of: (incarnation: DictionaryIncarnation) => resolve(termKey, incarnation),
    removed: [...there].filter((key) => !texts.has(key)),
    added: [...texts].flatMap(([key, text]) => (key && !there.has(key) ? [text] : [])),
  }
}

export const deleteTerms = (
  state: DictionarySyncState,
  clock: HlcClock,
  {
    termKeys,
    nowMs,
    suppressAutomatic = true,
  }: {
    readonly termKeys: readonly string[]
    readonly nowMs: number
    /** What was learned is not learned again. */
    readonly suppressAutomatic?: boolean
  },
): DictionaryMutationResult =>
  change(state, clock, nowMs, ({ records, suppressed, stamp: nextStamp }) => {
    for (const given of termKeys) {
      // Takes a key as it is stored, or else a text from which the key is made.
      const key = records[given] ? given : dictionaryTermKey(given)
      const record = records[key]
      const live = record ? listLiveIncarnations(record) : []
      // Nothing live means nothing to delete, so no stamp is taken. A term named twice is deleted
      // once.
      if (!record || !live.length) continue
      const stamp = nextStamp()
      // Only the tags known here are marked. An addition made elsewhere at the same time has
      // another tag and outlives the merge.
      const tombstones = toDictionaryMap(live.map(({ tag }) => [tag, stamp]))
      records[key] = { ...record, tombstones: Object.assign(tombstones, record.tombstones) }
      // A single live manual addition is enough to keep the term from being suppressed. An
      // existing suppression keeps its first stamp.
      if (suppressAutomatic && !live.some(isManual) && !suppressed[key]) {
        suppressed[key] = { text: textOfIncarnations(live), stamp }
      }
    }
  })

/** Counts what corrections have shown. The user's own deletions hold over it. */
export function learnTerms(
  state: DictionarySyncState,
  clock: HlcClock,
  { actions, nowMs }: { readonly actions: readonly DictionaryLearningAction[]; readonly nowMs: number },
): DictionaryMutationResult {
  const counted = change(state, clock, nowMs, ({ records, suppressed, nodeId, stamp: nextStamp }) => {
    for (const { action, term, aliases } of actions) {
      const text = normalizeDictionaryTermText(term)
      const key = dictionaryTermKey(text)
      const record = records[key]
      // Sorted by tag, so that the sighting goes to the same addition however the map is ordered.
      const live = record ? listLiveIncarnations(record).toSorted((a, b) => (a.tag < b.tag ? -1 : 1)) : []
      // Suppression yields only to a term that the user has added by hand and not deleted.
      if (!key || (suppressed[key] && !live.some(isManual))) continue
      const stamp = nextStamp()
      // An update of a term that isn't there makes a candidate. For a known one, only `add_entry`
      // raises the stage, and nothing here lowers it.
      const stage = action === 'add_entry' ? 'entry' : 'candidate'
      const [known] = live
      const seen = known
        ? {
            ...{ ...known, stage: action === 'add_entry' ? stage : known.stage },
            // What was learned can have been learned wrong.
            ...(live.some(isManual) ? {} : { text, textStamp: stamp }),
            ...{ counters: countSighting(known.counters, nodeId), updatedAt: Math.max(known.updatedAt, nowMs) },
          }
        : createIncarnation(stamp, text, { source: 'automatic', stage }, nodeId, nowMs)
      // A term can't be heard in place of itself.
      const others = aliases.map(normalizeDictionaryTermText).filter((alias) => dictionaryTermKey(alias) !== key)
      const next = { ...seen, aliases: buildAliases(seen.aliases, others, nodeId, stamp, nowMs) }
      records[key] = withIncarnation(record, next)
    }
  })
  if (!counted.changed) return counted
  const promoted = promoteEligibleDictionaryCandidates(counted.state, counted.clock, nowMs)
  // Promotion comes first, so that a candidate that has just been seen often enough isn't pruned.
  // The last step may do nothing, but the counting has changed the state already.
  return { ...pruneWeakAutomaticCandidates(promoted.state, promoted.clock, { nowMs }), changed: true }
}

/**
 * Adds up all live additions: one sighting on each of two computers makes two.
 */
const sightingsOf = (live: readonly DictionaryIncarnation[]) =>
  live.reduce((sum, { counters }) => sum + readCounterTotal(counters), 0)

/** What was seen often enough counts as one of the user's words. */
export const promoteEligibleDictionaryCandidates = (
  state: DictionarySyncState,
  clock: HlcClock,
  nowMs: number,
): DictionaryMutationResult =>
  change(state, clock, nowMs, ({ records, suppressed, stamp }) => {
    for (const [key, record] of Object.entries(records)) {
      const live = listLiveIncarnations(record)
      if (suppressed[key] || live.some(isEntry) || sightingsOf(live) < DICTIONARY_CANDIDATE_PROMOTION_COUNT) continue
      // The stamp itself isn't needed, but without taking it the promotion would be thrown away as
      // no change.
      stamp()
      const updatedAt = Math.max(nowMs, ...live.map((one) => one.updatedAt))
      // Deleted additions keep their stage, as their sightings weren't counted either.
      const promote = (one: DictionaryIncarnation): DictionaryIncarnation =>
        record.tombstones[one.tag] === undefined ? { ...one, stage: 'entry', updatedAt } : one
      records[key] = { ...record, incarnations: mapDictionary(record.incarnations, promote) }
    }
  })

/** Forgets the candidates that were seen least. They can be learned again. */
export function pruneWeakAutomaticCandidates(
  state: DictionarySyncState,
  clock: HlcClock,
  { maxRecords = MAX_AUTOMATIC_CANDIDATE_RECORDS, nowMs }: { readonly maxRecords?: number; readonly nowMs: number },
): DictionaryMutationResult {
  const candidates = Object.entries(state.records).flatMap(([key, record]) => {
    const live = listLiveIncarnations(record)
    const isCandidate = live.length > 0 && !live.some((one) => isEntry(one) || isManual(one))
    return isCandidate ? [{ key, weight: sightingsOf(live) }] : []
  })
  // Equal weights are ordered by key, so the choice doesn't depend on the order of the records.
  candidates.sort((a, b) => a.weight - b.weight || (a.key < b.key ? -1 : 1))
  // With 5 candidates and room for 3, the 2 lightest go. With fewer than the limit the slice is
  // empty, and a negative limit counts as 0.
  const termKeys = candidates.slice(0, Math.max(0, candidates.length - Math.max(0, maxRecords))).map(({ key }) => key)
  return deleteTerms(state, clock, { termKeys, nowMs, suppressAutomatic: false })
}
