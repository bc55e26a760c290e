/*
 * Builds one searchable string for each visible entry and ranks the entries against a query. Index
 * and query pass through the same normalize, without which case, width or spacing would prevent
 * matches.
 */
import { foldCase } from '@marnu/maker-shared/textMatches'
import type { TextKey } from '@marnu/maker-shared/texts'
import type { SettingsSearchContext, SettingsSearchEntry } from './settingEntries'

export interface SettingsSearchDocument {
  readonly entry: SettingsSearchEntry
  readonly title: string
  readonly section: string
  /** The name of its tab. */
  readonly category: string
  readonly searchText: string
}

/** In the language of the user, or in English, by which many know a thing from elsewhere. */
type TextIn = (key: TextKey, language: 'own' | 'en') => string

export function buildSettingsSearchIndex(
  entries: readonly SettingsSearchEntry[],
  textIn: TextIn,
  tabTitles: ReadonlyMap<string, TextKey>,
  context?: SettingsSearchContext,
): readonly SettingsSearchDocument[] {
  return entries.flatMap((entry) => {
    const tabTitle = tabTitles.get(entry.tab)
    // An entry with a condition needs a context to be kept.
    if (!tabTitle || (entry.isVisible && !(context && entry.isVisible(context)))) return []
    const { titleKey, sectionKey, keywordKeys = [], descriptionKey, aliases = [] } = entry
    const keys = [titleKey, sectionKey, tabTitle, ...keywordKeys, descriptionKey].filter((key) => key !== undefined)
    // Aliases are searched but never shown.
    const words = [...keys.map((key) => textIn(key, 'own')), ...keys.map((key) => textIn(key, 'en')), ...aliases]
    return {
      entry,
      title: textIn(titleKey, 'own'),
      section: sectionKey ? textIn(sectionKey, 'own') : '',
      category: textIn(tabTitle, 'own'),
      searchText: normalize(words.join(' ')),
    }
  })
}

/** The best first; of equals the one that stands first in the settings. */
export function searchSettings(
  documents: readonly SettingsSearchDocument[],
  text: string,
): readonly SettingsSearchDocument[] {
  const query = normalize(text)
  // Needed before scoring: an empty query is contained in every string.
  if (!query) return []
  const words = query.split(' ')
  return documents
    .filter(({ searchText }) => searchText.includes(query) || words.every((word) => searchText.includes(word)))
    .map((document) => ({ document, score: scoreOf(document, query) }))
    .sort((a, b) => b.score - a.score)
    .map(({ document }) => document)
}

function scoreOf({ title, section, category }: SettingsSearchDocument, query: string): number {
  const name = normalize(title)
  // Only the best title match counts. An exact title alone gives 1100 in total, yet a prefix match
  // whose section and category also match gives 1200.
  const ofTitle = name === query ? 1000 : name.startsWith(query) ? 700 : name.includes(query) ? 500 : 0
  const ofSection = normalize(section).includes(query) ? 300 : 0
  const ofCategory = normalize(category).includes(query) ? 100 : 0
  return 100 + ofTitle + ofSection + ofCategory
}

/**
 * NFKC comes first, so that full-width letters become plain ones before their case is folded.
 */
const normalize = (text: string) => foldCase(text.normalize('NFKC')).replace(/\s+/g, ' ').trim()
