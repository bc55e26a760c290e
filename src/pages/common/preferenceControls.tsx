/*
 * Two controls for the settings, one for the language and one for the theme, each labelled by an
 * element whose id the caller passes. The language is kept in local state and changed ahead of the
 * saving, while the theme is read straight from its store and needs no state here.
 */
import { LOCALES, type Locale } from '@marnu/maker-shared/texts/languages'
import { useState } from 'react'
import { chooseLanguage, chosenLanguage, describeFailure, useText } from '../texts'
import { notices } from '../ui/notices'
import { SegmentedControl } from '../ui/SegmentedControl'
import { Select } from '../ui/Select'
import { useStore } from '../ui/useStore'
import { THEME_MODES, themePreference } from './theme/themePreference'

/** Each language under its own name, so that everybody finds theirs. */
const languageNames: Readonly<Record<Locale, string>> = {
  'zh-CN': '简体中文',
  'zh-TW': '繁體中文',
  en: 'English',
  ja: '日本語',
  ko: '한국어',
}

interface ControlProps {
  readonly labelledBy: string
}

export function LanguageSelect({ labelledBy }: ControlProps) {
  const t = useText()
  // No chosen language is shown as 'system'; on the way back, choose turns 'system' into null
  // again.
  const [chosen, setChosen] = useState<Locale | 'system'>(chosenLanguage() ?? 'system')
  const choose = async (language: Locale | 'system') => {
    setChosen(language)
    try {
      await chooseLanguage(language === 'system' ? null : language)
    } catch (failure) {
      // chosen is still the value from the render that made this function, so this goes back to
      // what was selected before.
      setChosen(chosen)
      notices.error(describeFailure(failure))
    }
  }
  return (
    <Select
      aria-labelledby={labelledBy}
      value={chosen}
      onValueChange={choose}
      options={[
        { value: 'system', label: t('settings.general.systemLanguage') },
        ...LOCALES.map((value) => ({ value, label: languageNames[value] })),
      ]}
    />
  )
}

export function ThemeControl({ labelledBy }: ControlProps) {
  const t = useText()
  return (
    <SegmentedControl
      aria-labelledby={labelledBy}
      value={useStore(themePreference)}
      onValueChange={themePreference.set}
      options={THEME_MODES.map((value) => ({ value, label: t(`settings.general.themeModes.${value}`) }))}
    />
  )
}
