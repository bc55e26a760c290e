/*
 * Offers the dictionary in two forms: `dictionary` gives terms and alias hints and learns from
 * corrections, while `requests` answers the calls of the settings. Both look at `entries()` to
 * check room and duplicates by term key, then pass one of the changes from `termChanges` to the
 * store's `mutate`. Requests throw errors for the caller to see; learning logs its failures and
 * goes on. The store is returned too, so that an exchange can be attached to it.
 */
import type { voiceInputChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import {
  dictionaryTermKey,
  MAX_VOICE_INPUT_DICTIONARY_ALIASES,
  MAX_VOICE_INPUT_DICTIONARY_ENTRIES,
  normalizeDictionaryTermText,
  type VoiceDictionaryImport,
} from '@marnu/maker-shared/voice/dictionary/entries'
import { requireObject, requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { HandlersOf } from '../../foundation/router'
import type { VoiceDictionary } from '../types'
import { createDictionaryStore, type DictionaryStoreOptions } from './dictionaryStore'
import { addManualEntries, deleteTerms, editTerm, learnTerms } from './termChanges'

export type { DictionaryStore } from './dictionaryStore'

type Requests = Omit<HandlersOf<typeof voiceInputChannels.voiceInput.dictionary>, 'receiveState'>

/** The words of one data owner: to be looked up by whoever writes down what was said, and edited in the settings. */
export function createVoiceDictionary(options: DictionaryStoreOptions) {
  const { now = Date.now } = options
  const log = createLogger('voice-input')
  const store = createDictionaryStore(options)
  const { entries, mutate } = store
  // The id of an entry is its term key, so this finds a term by either.
  const find = (id: string) => entries().find((entry) => entry.id === id)

  const dictionary: VoiceDictionary = {
    terms: () => entries().map(({ text }) => text),
    aliasHints: () =>
      entries()
        .filter(({ aliases }) => aliases.length > 0)
        .sort((a, b) => b.frequency - a.frequency || b.updatedAt - a.updatedAt)
        .map(({ text, frequency, aliases }) => ({
          ...{ term: text, frequency },
          aliases: aliases.map((alias) => ({ text: alias.text, count: alias.count })),
        })),
    learn(actions) {
      const before = new Set(entries().map(({ id }) => id))
      const hasRoom = before.size < MAX_VOICE_INPUT_DICTIONARY_ENTRIES
      // A full dictionary still learns about terms it has, but takes no new ones.
      const wanted = actions.filter(({ term }) => hasRoom || before.has(dictionaryTermKey(term)))
      try {
        mutate((state, clock) => learnTerms(state, clock, { actions: wanted, nowMs: now() }))
      } catch (error) {
        // Nobody waits for it, and the next correction teaches the same.
        log.warn('nothing could be learned', { error: errorText(error) })
      }
      // Names only what has become an entry through this call. A word that is still a candidate is
      // not among the entries, and after a failure the answer is empty.
      return entries().flatMap(({ id, text }) => (before.has(id) ? [] : [text]))
    },
  }

  function importManualDictionaryEntries(texts: readonly unknown[]): VoiceDictionaryImport {
    const known = new Set(entries().map(({ id }) => id))
    const room = MAX_VOICE_INPUT_DICTIONARY_ENTRIES - known.size
    const added: string[] = []
    const left = { duplicateExistingCount: 0, capacitySkippedCount: 0 }
    for (const given of texts) {
      const text = normalizeDictionaryTermText(given)
      const key = dictionaryTermKey(text)
      if (!key) continue
      // Looks for duplicates before room, so that a known term is never counted as skipped for
      // lack of it. Keys added below count as known too: 'Pelim' and 'pelim' in one list give one
      // import and one duplicate.
      if (known.has(key)) left.duplicateExistingCount++
      else if (added.length >= room) left.capacitySkippedCount++
      else {
        known.add(key)
        added.push(text)
      }
    }
    // One mutation for all texts means one write and one notice to the other computers, not one
    // for each word.
    mutate((state, clock) => addManualEntries(state, clock, { texts: added, nowMs: now() }))
    return { importedCount: added.length, ...left }
  }

  const requests: Requests = {
    get: () => ({ entries: entries(), isFromNewerApp: store.isIncompatible() }),
    save(_caller, value) {
      const edit = requireObject(value, 'entry')
      const id = edit.id === null ? null : requireString(edit.id, 'id')
      const text = normalizeDictionaryTermText(edit.text)
      const key = dictionaryTermKey(text)
      if (!key) throwIpcError('INVALID_PARAMS', 'text is no term')
      if (id !== null && !find(id)) throwIpcError('NOT_FOUND', 'this term is not there any more')
      // Only a term of the user's own stands in the way; a learned one may be taken over. 'word 7'
      // can become 'Word 7', as the key stays, but not 'Word 8' if the user has that.
      if (id !== key && find(key)?.source === 'manual') throwIpcError('ALREADY_EXISTS', 'this term is there already')
      // Editing a term, or taking over a learned one, adds no entry and so needs no room.
      if (id === null && !find(key) && entries().length >= MAX_VOICE_INPUT_DICTIONARY_ENTRIES) {
        throwIpcError('PRECONDITION_FAILED', 'the dictionary is full')
      }
      // What is no list counts as no aliases. Empty ones and those with the term's own key go
      // before the cut, so they use up no places.
      const aliases = (Array.isArray(edit.aliases) ? edit.aliases : [])
        .map(normalizeDictionaryTermText)
        .filter((alias) => alias && dictionaryTermKey(alias) !== key)
        .slice(0, MAX_VOICE_INPUT_DICTIONARY_ALIASES)
      mutate((state, clock) => editTerm(state, clock, { termKey: id, text, aliases, nowMs: now() }))
    },
    remove(_caller, terms) {
      if (!Array.isArray(terms)) throwIpcError('INVALID_PARAMS', 'terms must be a list')
      // Items that are no strings are passed over, and the rest are still removed.
      const termKeys = terms.filter((term) => typeof term === 'string')
      mutate((state, clock) => deleteTerms(state, clock, { termKeys, nowMs: now() }))
    },
    importManualDictionaryEntries: (_caller, texts) =>
      Array.isArray(texts)
        ? importManualDictionaryEntries(texts)
        : throwIpcError('INVALID_PARAMS', 'texts must be a list'),
  }
  return { ...dictionary, store, requests }
}
