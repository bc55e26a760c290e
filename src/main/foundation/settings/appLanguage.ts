import { settingsChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { LOCALES, type Locale, TEXT_CATALOGS } from '@marnu/maker-shared/texts'
import { requireEnum } from '../arguments'
import { createLogger } from '../logger'
import type { OverrideSettingsFile } from '../overrideSettings'
import type { Router } from '../router'
import { membersOf, oneOfOr } from './values'

export interface AppLanguageSettings {
  /** Null follows the system. */
  readonly language: Locale | null
}

export function normalizeAppLanguage(value: unknown): AppLanguageSettings {
  return { language: oneOfOr(membersOf(value).language, LOCALES, null) }
}

/** `resolved` is the language in force; `onChange` hears each choice that was stored. The answer takes all back. */
export function registerAppLanguageRequests(
  router: Pick<Router, 'serve'>,
  store: Pick<OverrideSettingsFile<AppLanguageSettings>, 'read' | 'write'>,
  resolved: () => Locale = () => 'en',
  onChange: (language: Locale | null) => void = () => undefined,
): () => void {
  return router.serve(settingsChannels.appLanguage, {
    getSync: () => ({ language: store.read().language }),
    getTexts() {
      const locale = resolved()
      return locale === 'en' ? null : { locale, texts: TEXT_CATALOGS[locale] }
    },
    set(_caller, wanted) {
      const language = wanted === null ? null : requireEnum(wanted, LOCALES, 'language')
      try {
        store.write('language', language)
      } catch (error) {
        createLogger('app-language').error('app language write failed', error)
        throwIpcError('INTERNAL', 'app language write failed')
      }
      onChange(language)
    },
  })
}
