export const MAX_VOICE_INPUT_DICTIONARY_ENTRIES = 1000
export const MAX_VOICE_INPUT_DICTIONARY_ALIASES = 8
export const MAX_VOICE_INPUT_DICTIONARY_ENTRY_CHARS = 120

/** What speech services have heard in place of a term. */
export interface VoiceInputDictionaryAlias {
  readonly text: string
  readonly count: number
  readonly lastSeenAt: number
}

/** A name or a word that should be spelt right. */
export interface VoiceInputDictionaryEntry {
  /** The same on all computers that share the dictionary. */
  readonly id: string
  readonly text: string
  /** "automatic": learned from a correction. */
  readonly source: 'manual' | 'automatic'
  readonly frequency: number
  readonly aliases: readonly VoiceInputDictionaryAlias[]
  readonly createdAt: number
  readonly updatedAt: number
}

export interface VoiceDictionaryView {
  readonly entries: readonly VoiceInputDictionaryEntry[]
  /** A newer version of the app has written it: this one can neither read nor change it. */
  readonly isFromNewerApp: boolean
}

/** What the user writes into an entry. */
export interface VoiceDictionaryEdit {
  /** Null for a new one. */
  readonly id: string | null
  readonly text: string
  readonly aliases: readonly string[]
}

export interface VoiceDictionaryImport {
  readonly importedCount: number
  readonly duplicateExistingCount: number
  readonly capacitySkippedCount: number
}

/** Nobody sees these. What joins letters, or keeps them apart, belongs to some spellings. */
const HIDDEN = /(?![\s\u200c\u200d])[\p{Cc}\p{Cf}\p{Cs}]/gu

/** The text on one line. Empty for what is no text, or too long for a term. */
export function normalizeDictionaryTermText(value: unknown): string {
  if (typeof value !== 'string' || value.length > 4 * MAX_VOICE_INPUT_DICTIONARY_ENTRY_CHARS) return ''
  const text = value.normalize('NFC').replace(HIDDEN, '').replace(/\s+/g, ' ').trim()
  const isTerm = /[^\s\u200c\u200d]/.test(text) && [...text].length <= MAX_VOICE_INPUT_DICTIONARY_ENTRY_CHARS
  return isTerm ? text : ''
}

/** Equal for two spellings of one term. It depends on the text alone, so that all computers agree. */
export function dictionaryTermKey(text: string): string {
  const plain = normalizeDictionaryTermText(text).replace(/[\u200c\u200d]/g, '')
  return plain.normalize('NFKC').toLowerCase().normalize('NFKC')
}
