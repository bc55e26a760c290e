/*
 * Keeps the appearance settings in a local preference and writes the fonts and text sizes among
 * them as style variables. Stored values are judged field by field, so a bad one costs only
 * itself. The variables are worked out apart from the page and then set on it, once at the start
 * and again after each change. Window zoom and wallpaper are checked and kept here, but not
 * applied.
 */
import { LocalPreference } from '../../stores/LocalPreference'

export interface AppearanceSettings {
  readonly uiFamily?: string
  readonly codeFamily?: string
  readonly uiSize: number
  readonly codeSize: number
  readonly windowZoom: number
  readonly wallpaperId?: string
  readonly wallpaperOverlay: number
  readonly wallpaperMotion: 'static' | 'dynamic'
  readonly wallpaperBlur?: number
  readonly wallpaperVisibility?: number
  readonly customWallpaperUrl?: string
}

/**
 * At this size the steps below hold as they are written; at another they are scaled by `uiSize`
 * over this.
 */
export const BASE_UI_SIZE = 13
const UI_SIZES = { min: 11, max: 20 } as const
const codeSizes = { min: 10, max: 24 } as const

const defaults: AppearanceSettings = {
  uiSize: BASE_UI_SIZE,
  codeSize: 12,
  windowZoom: 1,
  wallpaperOverlay: 0.5,
  wallpaperMotion: 'static',
}

/** Sound settings from whatever was stored. */
export function normalizeAppearanceSettings(value: unknown): AppearanceSettings {
  // An array is an object to `typeof` as well, so it is turned away separately. The copy keeps
  // callers off the shared defaults.
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return { ...defaults }
  const stored = value as Readonly<Record<string, unknown>>
  const number = (key: string, min: number, max: number): number | undefined => {
    const given = stored[key]
    // A number out of range moves to the nearer end, as 99 to 20 for `uiSize`. Text, NaN and
    // infinity count as absent, so a `codeSize` of `'12'` gives way to the default.
    return typeof given === 'number' && Number.isFinite(given) ? Math.min(max, Math.max(min, given)) : undefined
  }
  return {
    ...optional('uiFamily', sanitizeFamily(stored.uiFamily)),
    ...optional('codeFamily', sanitizeFamily(stored.codeFamily)),
    uiSize: number('uiSize', UI_SIZES.min, UI_SIZES.max) ?? defaults.uiSize,
    codeSize: number('codeSize', codeSizes.min, codeSizes.max) ?? defaults.codeSize,
    windowZoom: number('windowZoom', 0.5, 2) ?? defaults.windowZoom,
    ...optional('wallpaperId', sanitizeText(stored.wallpaperId, 128)),
    wallpaperOverlay: number('wallpaperOverlay', 0, 1) ?? defaults.wallpaperOverlay,
    wallpaperMotion: stored.wallpaperMotion === 'dynamic' ? 'dynamic' : 'static',
    ...optional('wallpaperBlur', number('wallpaperBlur', 0, 40)),
    ...optional('wallpaperVisibility', number('wallpaperVisibility', 0, 1)),
    ...optional('customWallpaperUrl', sanitizeText(stored.customWallpaperUrl, 4096)),
  }
}

export const appearancePreference = new LocalPreference('marnu.appearance', normalizeAppearanceSettings)

/** Sets fonts and text sizes, now and after every change. */
export function followAppearancePreference(): void {
  const apply = () => applyFontSettings(appearancePreference.getSnapshot())
  apply()
  appearancePreference.subscribe(apply)
}

/**
 * The numbered steps are named after their size at the base and scale like the others: with a
 * `uiSize` of 26, `--text-13` is 26px.
 */
const textSizes = {
  ...Object.fromEntries([10, 11, 12, 13, 14, 15, 16, 18, 20, 24, 28].map((size) => [String(size), size])),
  xs: 11,
  sm: 12,
  base: 13,
  lg: 15,
  xl: 17,
  '2xl': 20,
  '3xl': 24,
}
/**
 * These keys must be named steps of the text sizes. The numbered steps get no line height.
 */
const lineHeights = { xs: 16, sm: 18, base: 20, lg: 22, xl: 24, '2xl': 28, '3xl': 32 }

export function fontVariables(settings: AppearanceSettings): Readonly<Record<string, string | null>> {
  // Rounds to whole pixels: 12 at a `uiSize` of 15 is 12 * 15 / 13 = 13.8, so 14px.
  const scaled = (size: number) => `${Math.round((size * settings.uiSize) / BASE_UI_SIZE)}px`
  // Null stands for no chosen font and has the variable removed later on. A chosen font keeps the
  // default behind it, for when it isn't installed.
  const family = (name: string | undefined, kind: string) =>
    name === undefined ? null : `"${name}", var(--app-font-${kind}-default)`
  return {
    '--app-font-ui': family(settings.uiFamily, 'ui'),
    '--app-font-code': family(settings.codeFamily, 'code'),
    '--app-ui-font-size': `${settings.uiSize}px`,
    '--app-code-font-size': `${settings.codeSize}px`,
    ...Object.fromEntries(Object.entries(textSizes).map(([step, size]) => [`--text-${step}`, scaled(size)])),
    ...Object.fromEntries(
      Object.entries(lineHeights).map(([step, height]) => [`--text-${step}-line-height`, scaled(height)]),
    ),
  }
}

function applyFontSettings(settings: AppearanceSettings): void {
  const variables = Object.entries(fontVariables(settings))
  // A value on the body wins over the one it inherits from the root, so both have to be set and
  // cleared together.
  for (const { style } of [document.documentElement, document.body]) {
    for (const [name, value] of variables) {
      if (value === null) style.removeProperty(name)
      else style.setProperty(name, value)
    }
  }
}

/**
 * Leaves the key out altogether, where a plain assignment would leave it there with undefined.
 */
function optional<K extends string, V>(key: K, value: V | undefined): { readonly [P in K]?: V } {
  return value === undefined ? {} : ({ [key]: value } as { [P in K]: V })
}

/** A name that can stand in quotes within a style. */
function sanitizeFamily(value: unknown): string | undefined {
  // Drops what could end the quoted name or its rule before the length is measured: ` In"ter; `
  // becomes `Inter`.
  return sanitizeText(typeof value === 'string' ? value.replace(/["'\\;{}<>]/g, '') : value, 100)
}

function sanitizeText(value: unknown, longest: number): string | undefined {
  if (typeof value !== 'string') return undefined
  const text = value.trim()
  // Text that is too long or holds a control character, such as a line break, is refused whole and
  // not shortened. Nothing but spaces counts as no text.
  return text && text.length <= longest && [...text].every((character) => character >= ' ') ? text : undefined
}
