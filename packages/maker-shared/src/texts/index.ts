import type en from './en'
import type { TextTree } from './merge'

export { DEFAULT_LOCALE, LOCALES, type Locale } from './languages'

type Paths<T> = T extends string
  ? never
  : { [K in keyof T & string]: T[K] extends string ? K : `${K}.${Paths<T[K]>}` }[keyof T & string]

/** Every dotted key of the English catalog. Areas lie in `resources/texts/<locale>/`. */
export type TextKey = Paths<typeof en>

/** The text of a dotted key in one catalog, or undefined. */
export function readText(tree: TextTree, key: string): string | undefined {
  let node: string | TextTree | undefined = tree
  for (const part of key.split('.')) {
    if (typeof node !== 'object') return undefined
    node = node[part]
  }
  return typeof node === 'string' ? node : undefined
}
