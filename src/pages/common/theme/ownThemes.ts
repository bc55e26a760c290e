import type { LocalTheme, LocalThemeList } from '@marnu/maker-shared/channels'
import { isRecord, textOf } from '@marnu/maker-shared/records'
import { isThemeColor } from '@marnu/maker-shared/themeColors'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { LocalPreference } from '../../stores/LocalPreference'
import { appColors } from './appColors'
import type { ThemeType } from './colorRegistry'
import type { PageTheme } from './ThemeService'
import { brandOf, storedBrand } from './themeBrand'

type OwnThemes = { readonly [Type in ThemeType]?: PageTheme }

/** Themes of the user's in place of the built-in ones. Their colours are kept with them: a page begins with its own. */
export const ownThemes = new LocalPreference<OwnThemes>('marnu.ownThemes', (stored) => {
  const given = isRecord(stored) ? stored : {}
  return { ...slot('light', given.light), ...slot('dark', given.dark) }
})

/** The user's themes as their files are now. The chosen ones change with them. */
export async function readLocalThemes(): Promise<LocalThemeList> {
  const chosen = ownThemes.getSnapshot()
  const list = await hostBridge.localThemes.list()
  // What was chosen meanwhile may be newer than this list.
  if (!list.success || chosen !== ownThemes.getSnapshot()) return list
  const current = (type: ThemeType) => {
    const theme = list.themes.find((one) => one.id === chosen[type]?.id && one.type === type)
    if (theme) return { [type]: toPageTheme(theme) }
    // A file with a fault, as while somebody writes it, doesn't take the colours away.
    return list.diagnostics.length ? slot(type, chosen[type]) : {}
  }
  const next = { ...current('light'), ...current('dark') }
  if (JSON.stringify(next) !== JSON.stringify(chosen)) ownThemes.set(next)
  return list
}

export function refreshOwnThemes(): void {
  readLocalThemes().catch((failure) =>
    createPageLogger('renderer/theme').warn('own themes stay as they were:', failure),
  )
}

export function toPageTheme(theme: LocalTheme): PageTheme {
  const { id, name, type, colors } = theme
  const brand = brandOf(theme)
  return { id, name, type, colors: soundColors(colors), ...(brand && { brand }) }
}

function slot(type: ThemeType, value: unknown): OwnThemes {
  if (!isRecord(value) || !isRecord(value.colors)) return {}
  const id = textOf(value.id)
  const name = textOf(value.name)
  const brand = storedBrand(value.brand)
  return id && name ? { [type]: { id, name, type, colors: soundColors(value.colors), ...(brand && { brand }) } } : {}
}

/** Only colours, and only those that the app paints with. */
function soundColors(colors: Readonly<Record<string, unknown>>): Readonly<Record<string, string>> {
  return Object.fromEntries(
    appColors.getColors().flatMap(({ id }) => {
      const color = colors[id]
      return isThemeColor(color) ? [[id, color]] : []
    }),
  )
}
