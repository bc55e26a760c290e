/*
 * Reads colour texts from themes, writes them back as hex digits and moves a colour until it can
 * be told from its grounds. Parsing goes through parseThemeColor, which adds an alpha to what
 * parseColor gives; toHex is the way back.
 */
import { contrast, mix, parseColor, type Rgb } from '@marnu/maker-shared/colors'

const BLACK: Rgb = { r: 0, g: 0, b: 0 }
const WHITE: Rgb = { r: 255, g: 255, b: 255 }
const STEPS = 40

/** A colour of a theme file in the form that pages take; undefined for whatever else a style could hold. */
export function toThemeColor(text: string): string | undefined {
  const color = parseThemeColor(text)
  return color && toHex(color, color.alpha)
}

export function parseThemeColor(text: string): (Rgb & { readonly alpha: number }) | undefined {
  const named = { white: '#fff', black: '#000' }[text.trim().toLowerCase()] ?? text.trim()
  const color = parseColor(named)
  return color && { ...color, alpha: alphaOf(named) }
}

export function toHex({ r, g, b }: Rgb, alpha = 1): string {
  const digits = (value: number) => Math.round(value).toString(16).padStart(2, '0')
  // Alpha digits appear below 1 alone: 0.5 * 255 is 127.5, which rounds to 128 and gives 80.
  return `#${digits(r)}${digits(g)}${digits(b)}${alpha < 1 ? digits(alpha * 255) : ''}`
}

export function isDark(color: Rgb): boolean {
  return contrast(color, WHITE) > contrast(color, BLACK)
}

/** The colour itself where it stands out enough from every ground, else the nearest one on the way to black or white. */
export function nearestWithContrast(color: Rgb, grounds: readonly Rgb[], ratio: number): Rgb | undefined {
  // The worst ground decides. Without grounds the minimum is Infinity, so the colour comes back
  // unchanged.
  const lowest = (one: Rgb) => Math.min(...grounds.map((ground) => contrast(one, ground)))
  if (lowest(color) >= ratio) return color
  const distance = (one: Rgb) => (one.r - color.r) ** 2 + (one.g - color.g) ** 2 + (one.b - color.b) ** 2
  // Each end gives at most its first sufficient step of 1/40. The smaller squared distance wins,
  // then the higher contrast; if neither end suffices, the result is undefined.
  return [BLACK, WHITE]
    .flatMap((end) => {
      for (let step = 1; step <= STEPS; step++) {
        const mixed = mix(color, end, step / STEPS)
        if (lowest(mixed) >= ratio) return [mixed]
      }
      return []
    })
    .sort((a, b) => distance(a) - distance(b) || lowest(b) - lowest(a))[0]
}

function alphaOf(text: string): number {
  const [, digits = ''] = /^#([0-9a-f]+)$/i.exec(text) ?? []
  if (digits.length === 4) return Number.parseInt(digits.slice(3), 16) / 15
  if (digits.length === 8) return Number.parseInt(digits.slice(6), 16) / 255
  // Splitting at blanks, commas and slashes finds the alpha in both rgba(0, 0, 0, 0.5) and rgb(0 0
  // 0 / 50%).
  const fourth = /^[^(]*\((.*)\)$/s
    .exec(text)?.[1]
    ?.split(/[\s,/]+/)
    .filter(Boolean)[3]
  if (fourth === undefined) return 1
  const share = Number.parseFloat(fourth) / (fourth.endsWith('%') ? 100 : 1)
  return Math.min(1, Math.max(0, share))
}
