import { hostBridge } from '../../host'
import { LocalPreference } from '../../stores/LocalPreference'
import { darkTheme, lightTheme } from './builtInThemes'
import { themeService } from './ThemeService'

export const THEME_MODES = ['system', 'light', 'dark'] as const
export type ThemeMode = (typeof THEME_MODES)[number]

export const themePreference = new LocalPreference<ThemeMode>(
  'marnu.theme',
  (stored) => THEME_MODES.find((mode) => mode === stored) ?? 'system',
)

/** Paints the page as the user or the system wants it, now and after every change. */
export function followThemePreference(): void {
  const systemDark = window.matchMedia('(prefers-color-scheme: dark)')
  const apply = () => {
    const mode = themePreference.getSnapshot()
    const theme = mode === 'dark' || (mode === 'system' && systemDark.matches) ? darkTheme : lightTheme
    if (theme !== themeService.getCurrentTheme()) themeService.applyTheme(theme)
    hostBridge.theme.applyVibrancy({
      familyId: theme.family ?? theme.id,
      isDark: theme.type === 'dark',
      mode,
      systemModeFollowsSystem: mode === 'system',
    })
  }
  apply()
  systemDark.addEventListener('change', apply)
  themePreference.subscribe(apply)
}
