/*
 * Holds the common ground between other editors' themes and the app's colours. A converter passes
 * readPalette a lookup from role to colour text and gets opaque colours back, or undefined without
 * a background and a text. buildThemeColors then spreads that palette over the app's colour ids,
 * mixing shades from background and text for many of the roles that are missing. typeOf judges
 * light or dark by the background alone.
 */
import { mix, type Rgb } from '@marnu/maker-shared/colors'
import type { ThemeColors } from '@marnu/maker-shared/themeColors'
import { isDark, parseThemeColor, toHex } from '../ownColors'

/** What another editor's theme can say about colours, whatever it calls them. */
export const PALETTE_ROLES = [
  'background',
  'text',
  'sidebar',
  'raised',
  'input',
  'border',
  'mutedText',
  'faintText',
  'link',
  'accent',
  'danger',
  'warning',
  'success',
  'keyword',
  'string',
  'comment',
  'constant',
  'function',
  'punctuation',
] as const
export type PaletteRole = (typeof PALETTE_ROLES)[number]

/** Each role that the theme gives, without transparency. */
export type Palette = { readonly [Role in PaletteRole]?: Rgb } & { readonly background: Rgb; readonly text: Rgb }

/**
 * One light or one dark theme. Both halves of a style sheet carry the same name, so only the type
 * tells them apart.
 */
export interface ConvertedTheme {
  readonly name: string
  readonly type: 'light' | 'dark'
  readonly colors: ThemeColors
}

/** Undefined for a theme that doesn't say how its text looks, or on what. */
export function readPalette(find: (role: PaletteRole) => string | undefined): Palette | undefined {
  // This has to be known before the other roles, since transparent colours are flattened onto it.
  const background = parseThemeColor(find('background') ?? '')
  if (!background) return undefined
  // A role whose text doesn't parse gets no entry, so a missing key is how later steps know that
  // the role must be derived.
  const entries = PALETTE_ROLES.flatMap((role) => {
    const color = parseThemeColor(find(role) ?? '')
    return color ? [[role, mix(background, color, color.alpha)] as const] : []
  })
  const roles: { readonly [Role in PaletteRole]?: Rgb } = Object.fromEntries(entries)
  // Text is the second role that can't be done without. The background as parsed replaces the
  // entry that was mixed with itself above.
  return roles.text && { ...roles, background, text: roles.text }
}

export function typeOf({ background }: Palette): 'light' | 'dark' {
  return isDark(background) ? 'dark' : 'light'
}

/** The colours of the app for a palette; what it lacks is mixed from what it has. */
export function buildThemeColors(palette: Palette): ThemeColors & Readonly<Record<string, string>> {
  const { background, text, raised, link, accent, danger, success } = palette
  const dark = isDark(background)
  // A share of 0.15 goes 15% of the way from background to text, so the same number gives a
  // lighter shade on a dark theme and a darker one on a light theme.
  const between = (share: number) => toHex(mix(background, text, share))
  // Towards black in both types, but by 20% on dark and 4% on light, where the same step would
  // stand out far more.
  const sunken = toHex(mix(background, { r: 0, g: 0, b: 0 }, dark ? 0.2 : 0.04))
  const sidebar = palette.sidebar ? toHex(palette.sidebar) : sunken
  const surface = toHex(background)
  // Fills prefer the accent and fall back to the link colour; text-accent and focus-ring below
  // choose the other way round. A theme with just one of the two uses it for both.
  const marking = accent ?? link
  // An undefined value here means that the palette offers nothing for that id. The satisfies
  // clause rejects an id that ThemeColors doesn't know, while mixed strings and Rgb values may
  // stand side by side.
  const given = {
    'surface-app': surface,
    'surface-sidebar': sidebar,
    'surface-translucent-sidebar': sidebar,
    'surface-on-card': dark ? between(0.04) : surface,
    'surface-raised': raised ? toHex(raised) : dark ? between(0.06) : surface,
    'surface-sunken': sunken,
    'surface-input': palette.input ? toHex(palette.input) : surface,
    'surface-hover': toHex(text, 0.06),
    'surface-selected': toHex(text, 0.11),
    'surface-control-hover': between(0.07),
    'surface-segments': sunken,
    'surface-segment-chosen': dark ? between(0.14) : surface,
    'border-subtle': palette.border ? toHex(palette.border) : between(0.09),
    'border-default': between(0.15),
    'border-control': between(0.27),
    'text-primary': toHex(text),
    'text-secondary': palette.mutedText ? toHex(palette.mutedText) : between(0.75),
    'text-tertiary': palette.faintText ? toHex(palette.faintText) : between(0.62),
    'text-placeholder': palette.faintText ? toHex(palette.faintText) : between(0.62),
    'text-accent': link ?? accent,
    accent: marking,
    'accent-hover': marking && mix(marking, text, 0.1),
    'accent-surface': marking && toHex(marking, 0.15),
    'selection-surface': marking && toHex(marking, 0.32),
    'focus-ring': link ?? accent,
    'text-danger': danger,
    'text-warning': palette.warning,
    'text-success': success,
    'card-status-done': success,
    'message-user-surface': between(0.06),
    'code-keyword': palette.keyword,
    'code-string': palette.string,
    'code-comment': palette.comment,
    'code-constant': palette.constant,
    'code-function': palette.function,
    'code-punctuation': palette.punctuation,
  } satisfies { readonly [Id in keyof ThemeColors]: string | Rgb | undefined }
  // Drops the undefined entries and turns the remaining Rgb values into hex, so an id is either
  // absent or a string.
  return Object.fromEntries(
    Object.entries(given).flatMap(([id, color]) =>
      color ? [[id, typeof color === 'string' ? color : toHex(color)]] : [],
    ),
  )
}
