import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import { matchSystemLocale } from '@marnu/maker-shared/locales'
import type { TextKey } from '@marnu/maker-shared/texts'
import { loadCatalog } from '@marnu/maker-shared/texts/catalogs'
import english from '@marnu/maker-shared/texts/en'
import { DEFAULT_LOCALE, LOCALES, type Locale } from '@marnu/maker-shared/texts/languages'
import i18next from 'i18next'
import { initReactI18next, useTranslation } from 'react-i18next'
import { hostBridge } from './host'
import { ipcErrorMessageKey, type MessageKeyOptions } from './ipcError'
import { createPageLogger } from './log'

type TextValues = Readonly<Record<string, string | number>>
export type Translate = (key: TextKey, values?: TextValues) => string

/** The texts in the user's language; the view renders again when the language changes. */
export function useText(): Translate {
  return useTranslation().t as Translate
}

/** For code outside of views. */
export const translate: Translate = (key, values) => i18next.t(key, { ...values })

export function currentLocale(): Locale {
  return LOCALES.find((locale) => locale === i18next.language) ?? DEFAULT_LOCALE
}

/** What to tell the user about a failed request. */
export function describeFailure(
  failure: unknown,
  options: MessageKeyOptions = { fallback: 'ipcError.INTERNAL' },
): string {
  return i18next.t(ipcErrorMessageKey(failure, options))
}

let chosen: Locale | null = null

/** The language that the user chose, or null to follow the system. */
export const chosenLanguage = (): Locale | null => chosen

/** Sets up the texts before any view is shown. */
export async function initTexts(): Promise<void> {
  const { language } = hostBridge.appLanguage.getSync()
  const locale = resolveLocale(language)
  chosen = LOCALES.find((name) => name === language) ?? null
  void i18next.use(initReactI18next).init({
    resources: { en: { common: english } },
    lng: locale,
    fallbackLng: [locale, DEFAULT_LOCALE],
    supportedLngs: LOCALES,
    defaultNS: 'common',
    ns: ['common'],
    initAsync: false,
    returnNull: false,
    interpolation: { escapeValue: false, defaultVariables: { appName: BRAND_NAME } },
    parseMissingKeyHandler: textForMissingKey,
  })
  // They come with the page; a window that waits for them would show an empty frame first.
  const given = locale === DEFAULT_LOCALE ? null : hostBridge.appLanguage.getTexts()
  if (given?.locale === locale) i18next.addResourceBundle(locale, 'common', given.texts)
  else await loadTexts(locale)
  showLocale(locale)
  otherWindows.addEventListener('message', ({ data }) => void applyLanguage(data))
}

/** Null follows the system. */
export async function chooseLanguage(language: Locale | null): Promise<void> {
  await hostBridge.appLanguage.set(language)
  await applyLanguage(language)
  otherWindows.postMessage(language)
}

/** An error without a text of its own shows the general one, never a raw key. */
function textForMissingKey(key: string, defaultValue?: string): string {
  const isError = /^(ipcError|chat\.remoteError)\./.test(key) && key !== 'ipcError.INTERNAL'
  return isError ? translate('ipcError.INTERNAL') : (defaultValue ?? key)
}

const otherWindows = new BroadcastChannel('marnu.language')

async function applyLanguage(language: unknown): Promise<void> {
  const locale = resolveLocale(language)
  chosen = LOCALES.find((name) => name === language) ?? null
  await loadTexts(locale)
  await i18next.changeLanguage(locale)
  showLocale(locale)
  await hostBridge.appMenu.setLocale(locale)
}

async function loadTexts(locale: Locale): Promise<void> {
  if (locale === 'en' || i18next.hasResourceBundle(locale, 'common')) return
  try {
    i18next.addResourceBundle(locale, 'common', await loadCatalog(locale))
  } catch (failure) {
    // English is better than no window.
    createPageLogger('renderer/texts').error(`the texts in ${locale} could not be loaded:`, failure)
  }
}

function resolveLocale(language: unknown): Locale {
  return LOCALES.find((locale) => locale === language) ?? matchSystemLocale(hostBridge.systemLocale) ?? DEFAULT_LOCALE
}

/** The root's language decides which fonts its characters get. */
function showLocale(locale: Locale): void {
  document.documentElement.lang = locale
}
