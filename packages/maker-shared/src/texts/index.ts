import en from './en'
import ja from './ja'
import ko from './ko'
import type { TextTree } from './merge'
import zhCN from './zh-CN'
import zhTW from './zh-TW'

/** The supported languages, in the order in which they are offered. */
export const LOCALES = ['zh-CN', 'zh-TW', 'en', 'ja', 'ko'] as const
export type Locale = (typeof LOCALES)[number]
export const DEFAULT_LOCALE: Locale = 'en'

type Paths<T> = T extends string
  ? never
  : { [K in keyof T & string]: T[K] extends string ? K : `${K}.${Paths<T[K]>}` }[keyof T & string]

/** Every dotted key of the English catalog. */
export type TextKey = Paths<typeof en>

/** All texts of host and pages by locale. Areas lie in `resources/texts/<locale>/`. */
export const TEXT_CATALOGS: Readonly<Record<Locale, TextTree>> = { 'zh-CN': zhCN, 'zh-TW': zhTW, en, ja, ko }

/** The text of a dotted key in one catalog, or undefined. */
export function readText(tree: TextTree, key: string): string | undefined {
  let node: string | TextTree | undefined = tree
  for (const part of key.split('.')) {
    if (typeof node !== 'object') return undefined
    node = node[part]
  }
  return typeof node === 'string' ? node : undefined
}
