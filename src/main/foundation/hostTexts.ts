import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import { matchSystemLocale } from '@marnu/maker-shared/locales'
import { DEFAULT_LOCALE, type Locale, readText } from '@marnu/maker-shared/texts'
import { loadCatalog } from '@marnu/maker-shared/texts/catalogs'
import english from '@marnu/maker-shared/texts/en'
import type { TextTree } from '@marnu/maker-shared/texts/merge'
import { errorText } from './errorCode'
import { createLogger } from './logger'
import type { HostText } from './types'

export interface HostTexts {
  /** The text of a key in the current language; a key that is missing there is read from the default language. */
  readonly t: HostText
  /** Takes any locale tag; one that no catalog serves gives the default language. */
  setLocale(tag: string): Promise<void>
  getResolvedMainLocale(): Locale
  /** All texts of the current language. */
  getCatalog(): TextTree
  /** The answer stops the notices. */
  onLocaleChange(listener: (locale: Locale) => void): () => void
}

/** The host's own texts: dialogs, menus, tray and notices. They are English until a language is set. */
export function createHostTexts(): HostTexts {
  let current: Locale = DEFAULT_LOCALE
  let catalog: TextTree = english
  let wanted: Locale = DEFAULT_LOCALE
  const listeners = new Set<(locale: Locale) => void>()
  return {
    t(key, values = {}) {
      const text = readText(catalog, key) ?? readText(english, key) ?? key
      return fillPlaceholders(text, { appName: BRAND_NAME, ...values })
    },
    async setLocale(tag) {
      const next = resolveSystemLocale(tag)
      wanted = next
      const texts = await readCatalog(next)
      if (next === current || next !== wanted) return
      current = next
      catalog = texts
      for (const listener of [...listeners]) listener(next)
    },
    getResolvedMainLocale: () => current,
    getCatalog: () => catalog,
    onLocaleChange(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

async function readCatalog(locale: Locale): Promise<TextTree> {
  if (locale === DEFAULT_LOCALE) return english
  try {
    return await loadCatalog(locale)
  } catch (error) {
    // English is better than no window.
    createLogger('texts').error(`the texts in ${locale} could not be loaded`, { error: errorText(error) })
    return english
  }
}

/** Any locale tag onto a supported language. */
function resolveSystemLocale(tag: string): Locale {
  return matchSystemLocale(tag) ?? DEFAULT_LOCALE
}

/** A placeholder without a value stays as it is, so that the gap is seen. */
function fillPlaceholders(text: string, values: Readonly<Record<string, string | number>>): string {
  return text.replace(/\{\{\s*([\w.]+)\s*\}\}/g, (whole, name: string) =>
    Object.hasOwn(values, name) ? String(values[name]) : whole,
  )
}
