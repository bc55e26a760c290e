/*
 * Checks a parsed JSON value and builds a ThemeFile from the fields it knows. A wrong id, name,
 * type or colour value throws, while an unusable family or brand is left out.
 */
import { isRecord, textOf } from '@marnu/maker-shared/records'
import { BRAND_IMAGES, type BrandImages } from '@marnu/maker-shared/themeBrand'

/** One theme as its file has it. */
export interface ThemeFile {
  readonly id: string
  readonly name: string
  readonly type: 'light' | 'dark'
  readonly family?: string
  readonly colors: Readonly<Record<string, string>>
  /** Files of pictures. */
  readonly brand?: BrandImages<string>
}

/** Throws a message for the user where the theme breaks a rule. */
export function parseLocalThemeJson(value: unknown): ThemeFile {
  if (!isRecord(value)) throw new Error('Invalid theme JSON: expected object.')
  const { type, colors, family, brand } = value
  const id = requireText(value, 'id')
  const name = requireText(value, 'name')
  if (type !== 'light' && type !== 'dark') throw new Error("Invalid 'type': expected 'light' or 'dark'.")
  if (!isRecord(colors)) throw new Error("Invalid 'colors': expected object.")
  // The cast in the result rests on this loop. It asks for strings under unknown names too, but
  // does not check that they are colours.
  for (const [token, color] of Object.entries(colors)) {
    if (typeof color !== 'string') throw new Error(`Invalid color '${token}': expected string value.`)
  }
  const familyName = typeof family === 'string' ? family.trim() : ''
  const files = isRecord(brand)
    ? BRAND_IMAGES.flatMap((name) => (textOf(brand[name]) ? [[name, brand[name]]] : []))
    : []
  // An empty family name or a count of zero pictures spreads to nothing, so those keys are absent
  // rather than empty.
  return {
    id,
    name,
    type,
    ...(familyName && { family: familyName }),
    colors: colors as Readonly<Record<string, string>>,
    ...(files.length && { brand: Object.fromEntries(files) }),
  }
}

/**
 * Blanks alone count as empty, yet the text is returned untrimmed.
 */
function requireText(theme: Readonly<Record<string, unknown>>, key: 'id' | 'name'): string {
  const text = theme[key]
  if (typeof text !== 'string' || !text.trim()) throw new Error(`Invalid '${key}': expected non-empty string.`)
  return text
}
