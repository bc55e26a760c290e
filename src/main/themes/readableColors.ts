import { contrast, mix, type Rgb } from '@marnu/maker-shared/colors'
import {
  TEXT_SURFACES,
  TEXTS_ON_GROUNDS,
  THEME_COLORS,
  type ThemeColorId,
  type ThemeColors,
} from '@marnu/maker-shared/themeColors'
import { nearestWithContrast, parseThemeColor, toHex, toThemeColor } from './ownColors'

const TEXT_CONTRAST = 4.5
const SWITCH_CONTRAST = 3.2
const FOCUS_CONTRAST = 3

/** They mean the same in every theme: amber is "you", a tag has the colour of its name, and white stands on the accent. */
const PROTECTED: ReadonlySet<string> = new Set(
  THEME_COLORS.map(([id]) => id).filter((id) => id.startsWith('tag-') || /^(text-warning|text-on-accent)$/.test(id)),
)

/** What of these colours a theme may set, and the names of the others. */
export function settableColors(colors: Readonly<Record<string, string>>): {
  readonly colors: ThemeColors
  readonly faulty: readonly string[]
  readonly isProtected: readonly string[]
} {
  const given = THEME_COLORS.flatMap(([id]) => (Object.hasOwn(colors, id) ? [[id, colors[id] ?? ''] as const] : []))
  const free = given.filter(([id]) => !PROTECTED.has(id)).map(([id, text]) => [id, toThemeColor(text), text] as const)
  return {
    colors: Object.fromEntries(free.flatMap(([id, color]) => (color ? [[id, color]] : []))),
    faulty: free.filter(([, color]) => !color).map(([id]) => id),
    isProtected: given.filter(([id]) => PROTECTED.has(id)).map(([id]) => id),
  }
}

/** The same colours, and those besides without which some text would be hard to read. */
export function readableColors(own: ThemeColors, type: 'light' | 'dark'): ThemeColors {
  const colors: { [Id in ThemeColorId]?: string } = { ...own }
  const page = colorOf('surface-app')
  const colorAt = (id: ThemeColorId): Rgb => (id === 'surface-app' ? page : over(colorOf(id), page))
  const makeReadable = (id: ThemeColorId, on: readonly ThemeColorId[], ratio = TEXT_CONTRAST) => {
    const color = colorAt(id)
    const readable = nearestWithContrast(color, on.map(colorAt), ratio)
    if (readable !== color) colors[id] = readable ? toHex(readable) : toHex(colorAt('text-primary'))
  }

  function colorOf(id: ThemeColorId) {
    const [, light, dark] = THEME_COLORS.find((row) => row[0] === id) ?? ['', '', '']
    return parseThemeColor(colors[id] ?? (type === 'dark' ? dark : light)) ?? { r: 0, g: 0, b: 0, alpha: 1 }
  }

  // Nothing lies behind the page that could shine through.
  if (own['surface-app']) colors['surface-app'] = toHex(page)
  const grounds = TEXTS_ON_GROUNDS.find(([id]) => id === 'text-primary')?.[1] ?? []
  const text = colorAt('text-primary')
  const everywhere = nearestWithContrast(text, grounds.map(colorAt), TEXT_CONTRAST)
  if (everywhere && everywhere !== text) colors['text-primary'] = toHex(everywhere)
  if (!everywhere) {
    // No text can be read both on a light page and on a dark ground beside it: the page wins.
    makeReadable('text-primary', ['surface-app'])
    for (const ground of grounds) {
      if (contrast(colorAt('text-primary'), colorAt(ground)) < TEXT_CONTRAST) colors[ground] = toHex(page)
    }
  }
  for (const button of ['accent', 'accent-hover', 'danger', 'danger-hover'] as const) {
    if (own[button]) makeReadable(button, ['text-on-accent'])
  }
  for (const [id, on] of TEXTS_ON_GROUNDS) if (id !== 'text-on-accent' && id !== 'text-primary') makeReadable(id, on)
  makeReadable('focus-ring', TEXT_SURFACES, FOCUS_CONTRAST)
  colors['switch-track-off'] ??= toHex(colorAt('text-secondary'))
  colors['switch-thumb-off'] ??= toHex(colorAt('surface-on-card'))
  makeReadable('switch-track-off', TEXT_SURFACES, SWITCH_CONTRAST)
  return colors
}

function over(color: Rgb & { readonly alpha: number }, ground: Rgb): Rgb {
  return color.alpha < 1 ? mix(ground, color, color.alpha) : color
}
