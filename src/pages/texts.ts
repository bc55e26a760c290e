import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import { matchSystemLocale } from '@marnu/maker-shared/locales'
import { DEFAULT_LOCALE, LOCALES, type Locale, TEXT_CATALOGS, type TextKey } from '@marnu/maker-shared/texts'
import i18next from 'i18next'
import { initReactI18next, useTranslation } from 'react-i18next'
import { hostBridge } from './host'
import { ipcErrorMessageKey, type MessageKeyOptions } from './ipcError'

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
export function initTexts(): void {
  const { language } = hostBridge.appLanguage.getSync()
  const locale = resolveLocale(language)
  chosen = LOCALES.find((name) => name === language) ?? null
  void i18next.use(initReactI18next).init({
    resources: Object.fromEntries(LOCALES.map((name) => [name, { common: TEXT_CATALOGS[name] }])),
    lng: locale,
    fallbackLng: locale,
    supportedLngs: LOCALES,
    defaultNS: 'common',
    ns: ['common'],
    initAsync: false,
    returnNull: false,
    interpolation: { escapeValue: false, defaultVariables: { appName: BRAND_NAME, pronoun: '这位伙伴' } },
    parseMissingKeyHandler: textForMissingKey,
  })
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
  await i18next.changeLanguage(locale)
  showLocale(locale)
  await hostBridge.appMenu.setLocale(locale)
}

function resolveLocale(language: unknown): Locale {
  return LOCALES.find((locale) => locale === language) ?? matchSystemLocale(hostBridge.systemLocale) ?? DEFAULT_LOCALE
}

/** The root's language decides which fonts its characters get. */
function showLocale(locale: Locale): void {
  document.documentElement.lang = locale
}
