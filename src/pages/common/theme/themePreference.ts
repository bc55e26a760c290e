import { hostBridge } from '../../host'
import { LocalPreference } from '../../stores/LocalPreference'
import { darkTheme, lightTheme } from './builtInThemes'
import type { ThemeType } from './colorRegistry'
import { ownThemes, refreshOwnThemes } from './ownThemes'
import { type PageTheme, themeService } from './ThemeService'

export const THEME_MODES = ['system', 'light', 'dark'] as const
export type ThemeMode = (typeof THEME_MODES)[number]

export const themePreference = new LocalPreference<ThemeMode>(
  'marnu.theme',
  (stored) => THEME_MODES.find((mode) => mode === stored) ?? 'system',
)

/** Paints the page as the user or the system wants it, now and after every change. */
export function followThemePreference(): void {
  const apply = () => {
    const mode = themePreference.getSnapshot()
    const type = shownType()
    const theme = ownThemes.getSnapshot()[type] ?? (type === 'dark' ? darkTheme : lightTheme)
    if (theme !== themeService.getCurrentTheme()) themeService.applyTheme(theme)
    const background = theme.colors['surface-app']
    hostBridge.theme.applyVibrancy({
      familyId: theme.family ?? theme.id,
      isDark: theme.type === 'dark',
      mode,
      systemModeFollowsSystem: mode === 'system',
      ...(background && { background }),
    })
  }
  apply()
  systemDark().addEventListener('change', apply)
  themePreference.subscribe(apply)
  ownThemes.subscribe(apply)
  // Their files may have changed since; the page doesn't wait for that.
  if (Object.keys(ownThemes.getSnapshot()).length) refreshOwnThemes()
}

/** Takes these themes, or the built-in one of a type, and shows what was taken. */
export function chooseThemes(chosen: { readonly [Type in ThemeType]?: PageTheme | 'built-in' }): void {
  const next = { ...ownThemes.getSnapshot(), ...chosen }
  const own = (type: ThemeType) => (next[type] && next[type] !== 'built-in' ? { [type]: next[type] } : {})
  ownThemes.set({ ...own('light'), ...own('dark') })
  const type = shownType()
  if (!chosen[type]) themePreference.set(type === 'dark' ? 'light' : 'dark')
}

function shownType(): ThemeType {
  const mode = themePreference.getSnapshot()
  if (mode === 'system') return systemDark().matches ? 'dark' : 'light'
  return mode
}

const systemDark = () => window.matchMedia('(prefers-color-scheme: dark)')
