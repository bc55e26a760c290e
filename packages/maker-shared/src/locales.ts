import { LOCALES, type Locale } from './texts/languages'

/** The canonical form of a locale tag such as "zh_CN.UTF-8", or undefined when it is none. */
export function normalizeLocaleTag(tag: string): string | undefined {
  return parseTag(tag)?.toString()
}

/** The language subtag in lower case. */
function getLanguageCode(tag: string): string | undefined {
  return parseTag(tag)?.language.toLowerCase()
}

/** The supported language for a system's locale tag, or undefined when there is none. */
export function matchSystemLocale(tag: string): Locale | undefined {
  const parsed = parseTag(tag)
  if (!parsed) return undefined
  const language = parsed.language.toLowerCase()
  if (language === 'zh') return matchChinese(parsed)
  const canonical = parsed.toString().toLowerCase()
  const exact = LOCALES.find((locale) => locale.toLowerCase() === canonical)
  if (exact) return exact
  const sameLanguage = LOCALES.filter((locale) => getLanguageCode(locale) === language)
  return sameLanguage.length === 1 ? sameLanguage[0] : undefined
}

/** The script decides before the region: Traditional text is wanted wherever it is asked for. */
function matchChinese(tag: Intl.Locale): Locale {
  const script = tag.script?.toLowerCase()
  if (script === 'hans') return 'zh-CN'
  if (script === 'hant') return 'zh-TW'
  return ['tw', 'hk', 'mo'].includes(tag.region?.toLowerCase() ?? '') ? 'zh-TW' : 'zh-CN'
}

function parseTag(tag: string): Intl.Locale | undefined {
  const text = tag.trim().replaceAll('_', '-').split('.')[0]
  if (!text) return undefined
  try {
    return new Intl.Locale(text)
  } catch {
    return undefined // Not well-formed, like "C" or "POSIX".
  }
}
