import en from './en'
import ja from './ja'
import ko from './ko'
import type { Locale } from './languages'
import { mergeTexts, type TextTree } from './merge'
import zhCN from './zh-CN'
import zhTW from './zh-TW'

export { DEFAULT_LOCALE, LOCALES, type Locale } from './languages'

type Paths<T> = T extends string
  ? never
  : { [K in keyof T & string]: T[K] extends string ? K : `${K}.${Paths<T[K]>}` }[keyof T & string]

/** Every dotted key of the English catalog. */
export type TextKey = Paths<typeof en>

/**
 * All texts of host and pages by locale. Areas lie in `resources/texts/<locale>/`. A page takes only types from here: it
 * loads its own language alone, and the list of languages from `texts/languages`.
 */
export const TEXT_CATALOGS: Readonly<Record<Locale, TextTree>> = {
  'zh-CN': mergeTexts(...zhCN),
  'zh-TW': mergeTexts(...zhTW),
  en,
  ja: mergeTexts(...ja),
  ko: mergeTexts(...ko),
}

/** The text of a dotted key in one catalog, or undefined. */
export function readText(tree: TextTree, key: string): string | undefined {
  let node: string | TextTree | undefined = tree
  for (const part of key.split('.')) {
    if (typeof node !== 'object') return undefined
    node = node[part]
  }
  return typeof node === 'string' ? node : undefined
}
