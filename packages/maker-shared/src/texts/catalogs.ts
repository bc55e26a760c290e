import type { DEFAULT_LOCALE, Locale } from './languages'
import { mergeTexts, type TextTree } from './merge'

const AREAS = {
  'zh-CN': () => import('./zh-CN'),
  'zh-TW': () => import('./zh-TW'),
  ja: () => import('./ja'),
  ko: () => import('./ko'),
}

/** English is always there. The texts of another language come when they are needed. */
export async function loadCatalog(locale: Exclude<Locale, typeof DEFAULT_LOCALE>): Promise<TextTree> {
  const { default: areas } = await AREAS[locale]()
  return mergeTexts(...areas)
}
