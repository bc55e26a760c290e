import { settingsChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { LOCALES, type Locale } from '@marnu/maker-shared/texts'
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

/** `onChange` hears each choice that was stored. The answer takes the handlers away again. */
export function registerAppLanguageRequests(
  router: Pick<Router, 'handle'>,
  store: Pick<OverrideSettingsFile<AppLanguageSettings>, 'read' | 'write'>,
  onChange: (language: Locale | null) => void = () => undefined,
): () => void {
  const stopReading = router.handle(settingsChannels.appLanguage.getSync, () => ({ language: store.read().language }))
  const stopWriting = router.handle(settingsChannels.appLanguage.set, (_caller, wanted) => {
    const language = wanted === null ? null : requireEnum(wanted, LOCALES, 'language')
    try {
      store.write('language', language)
    } catch (error) {
      createLogger('app-language').error('app language write failed', error)
      throwIpcError('INTERNAL', 'app language write failed')
    }
    onChange(language)
  })
  return () => {
    stopReading()
    stopWriting()
  }
}
