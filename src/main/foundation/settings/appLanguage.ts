/*
 * Keeps the chosen language of the app and answers the windows' requests about it. Reading gives
 * the stored choice, whereas the texts come from the locale resolved from it or from the system. A
 * new choice is checked, then stored, and only then passed on to the listener.
 */
import { settingsChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { DEFAULT_LOCALE, LOCALES, type Locale } from '@marnu/maker-shared/texts'
import { requireEnum } from '../arguments'
import type { HostTexts } from '../hostTexts'
import { createLogger } from '../logger'
import type { OverrideSettingsFile } from '../overrideSettings'
import type { Router } from '../router'
import type { SettingsGroup } from './settingsGroup'
import { membersOf, oneOfOr } from './values'

export interface AppLanguageSettings {
  /** Null follows the system. */
  readonly language: Locale | null
}

export const appLanguage: SettingsGroup<AppLanguageSettings> = {
  name: 'app-language',
  defaults: { language: null },
  // A stored language that is not among LOCALES falls back to null, and so to the system's.
  parse: (stored) => ({ language: oneOfOr(membersOf(stored).language, LOCALES, null) }),
  whose: 'computer',
}

/** `onChange` hears each choice that was stored. The answer takes all back. */
export function registerAppLanguageRequests(
  router: Pick<Router, 'serve'>,
  store: Pick<OverrideSettingsFile<AppLanguageSettings>, 'read' | 'write'>,
  texts: Pick<HostTexts, 'getResolvedMainLocale' | 'getCatalog'>,
  onChange: (language: Locale | null) => unknown,
): () => void {
  return router.serve(settingsChannels.appLanguage, {
    getSync: () => ({ language: store.read().language }),
    getTexts() {
      const locale = texts.getResolvedMainLocale()
      // Null stands for the default locale, so its catalog is not sent.
      return locale === DEFAULT_LOCALE ? null : { locale, texts: texts.getCatalog() }
    },
    set(_caller, wanted) {
      // Null is a choice of its own and must pass by the enum check, which knows only the locales.
      const language = wanted === null ? null : requireEnum(wanted, LOCALES, 'language')
      try {
        store.write('language', language)
      } catch (error) {
        createLogger('app-language').error('app language write failed', error)
        throwIpcError('INTERNAL', 'app language write failed')
      }
      // Reached only after the write has succeeded, since the catch block throws. Outside the try,
      // a failing listener is not reported as a failed write.
      onChange(language)
    },
  })
}
