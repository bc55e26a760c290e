import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import { matchSystemLocale } from '@marnu/maker-shared/locales'
import { DEFAULT_LOCALE, type Locale, readText, TEXT_CATALOGS, type TextKey } from '@marnu/maker-shared/texts'
import type { HostText } from './types'

export interface HostTexts {
  /** The text of a key in the current language; a key that is missing there is read from the default language. */
  readonly t: HostText
  /** The catalog's text as it stands, with its placeholders. */
  rawMainString(key: TextKey, locale: Locale): string | undefined
  mainStringKeysUnder(prefix: string): string[]
  /** Takes any locale tag; one that no catalog serves gives the default language. */
  setLocale(tag: string): void
  getResolvedMainLocale(): Locale
  /** The answer stops the notices. */
  onLocaleChange(listener: (locale: Locale) => void): () => void
}

/** The host's own texts: dialogs, menus, tray and notices. */
export function createHostTexts(options: { readonly locale: string }): HostTexts {
  let current = resolveSystemLocale(options.locale)
  const listeners = new Set<(locale: Locale) => void>()
  return {
    t(key, values = {}) {
      const text = readText(TEXT_CATALOGS[current], key) ?? readText(TEXT_CATALOGS[DEFAULT_LOCALE], key) ?? key
      return fillPlaceholders(text, { appName: BRAND_NAME, ...values })
    },
    rawMainString: (key, locale) => readText(TEXT_CATALOGS[locale], key),
    mainStringKeysUnder: (prefix) => keysUnder(prefix),
    setLocale(tag) {
      const next = resolveSystemLocale(tag)
      if (next === current) return
      current = next
      for (const listener of [...listeners]) listener(next)
    },
    getResolvedMainLocale: () => current,
    onLocaleChange(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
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

function keysUnder(prefix: string): string[] {
  const keys: string[] = []
  const visit = (node: unknown, path: string) => {
    if (typeof node === 'string') {
      if (path.startsWith(`${prefix}.`)) keys.push(path)
    } else if (typeof node === 'object' && node !== null) {
      for (const [name, child] of Object.entries(node)) visit(child, path ? `${path}.${name}` : name)
    }
  }
  visit(TEXT_CATALOGS[DEFAULT_LOCALE], '')
  return keys
}
