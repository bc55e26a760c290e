/*
 * Turns the synced state into the list of entries that users see. Each record is reduced to its
 * live incarnations, which are joined into one entry with one text, summed counts and merged
 * aliases. Records without a live entry, with unusable text, or suppressed and merely learned are
 * left out. The list is sorted before it is cut to the limit.
 */
import {
  dictionaryTermKey,
  MAX_VOICE_INPUT_DICTIONARY_ALIASES,
  MAX_VOICE_INPUT_DICTIONARY_ENTRIES,
  normalizeDictionaryTermText,
  type VoiceInputDictionaryEntry,
} from '@marnu/maker-shared/voice/dictionary/entries'
import { createMovedAliasResolver, mergeLiveAliases } from './aliasCounts'
import { type DictionarySyncState, listLiveIncarnations, readCounterTotal, textOfIncarnations } from './syncState'

/** The user's words: first their own, the newest first, then what was learned, the most frequent first. */
export function materializeDictionary(state: DictionarySyncState): readonly VoiceInputDictionaryEntry[] {
  // Made once for the whole state and used for each record, since aliases may have moved between
  // terms.
  const resolve = createMovedAliasResolver(state)
  const entries = Object.entries(state.records).flatMap(([id, record]): readonly VoiceInputDictionaryEntry[] => {
    const live = listLiveIncarnations(record)
    const isManual = live.some(({ source }) => source === 'manual')
    // Another computer can have learned what was deleted here.
    if (!live.some(({ stage }) => stage === 'entry') || (!isManual && state.suppressed[id])) return []
    const text = normalizeDictionaryTermText(textOfIncarnations(live))
    if (!text) return []
    const aliases = mergeLiveAliases(id, live, MAX_VOICE_INPUT_DICTIONARY_ALIASES, resolve)
    const times = live.map(({ createdAt, updatedAt }) => ({ createdAt, updatedAt }))
    // The frequency is at least 1, so a term without sightings gets 1, while counts of 2 and 3 in
    // two incarnations give 5.
    return [
      {
        ...{ id, text, source: isManual ? 'manual' : 'automatic' },
        frequency: Math.max(
          1,
          live.reduce((sum, { counters }) => sum + readCounterTotal(counters), 0),
        ),
        aliases: aliases.flatMap((alias) => {
          // An alias can end up with the key of the term itself, and would then say nothing.
          const heard = normalizeDictionaryTermText(alias.text)
          return heard && dictionaryTermKey(heard) !== id ? [{ ...alias, text: heard }] : []
        }),
        createdAt: times.reduce((first, one) => Math.min(first, one.createdAt), Number.POSITIVE_INFINITY),
        updatedAt: times.reduce((last, one) => Math.max(last, one.updatedAt), 0),
      },
    ]
  })
  // Cutting after the sort drops learned terms first, the rarest of them before the others.
  return entries.sort(inOrder).slice(0, MAX_VOICE_INPUT_DICTIONARY_ENTRIES)
}

function inOrder(a: VoiceInputDictionaryEntry, b: VoiceInputDictionaryEntry): number {
  if (a.source !== b.source) return a.source === 'manual' ? -1 : 1
  const byUse = a.source === 'manual' ? 0 : b.frequency - a.frequency
  // The id settles ties, so that computers with the same state show the same order.
  return byUse || b.updatedAt - a.updatedAt || (a.id < b.id ? -1 : 1)
}
