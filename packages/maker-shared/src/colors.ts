/**
 * Turns colour text into channels from 0 to 255, and computes contrast and mixtures from such
 * channels. Hexadecimal text is tried first, then the functions, whose arguments are split, read
 * with their units and clamped. Text that can't be read gives undefined instead of an error.
 */
export interface Rgb {
  readonly r: number
  readonly g: number
  readonly b: number
}

/** Any colour a theme may write as plain text: hexadecimal or one of the functions below. */
export function parseColor(text: string): Rgb | undefined {
  return parseHex(text.trim()) ?? parseFunctionalColor(text)
}

/** rgb, rgba, hsl and hsla; the alpha value is left out. */
export function parseFunctionalColor(text: string): Rgb | undefined {
  const [, name = '', inner = ''] = /^(rgba?|hsla?)\((.*)\)$/is.exec(text.trim()) ?? []
  // Commas, blanks and the slash separate alike, so "0 0 0 / .5" gives four parts; the filter
  // drops the empty ones that padding leaves.
  const parts = inner.split(/[\s,/]+/).filter(Boolean)
  if (!name || parts.length < 3) return undefined
  const [a, b, c] = parts.slice(0, 4).map(parseArgument)
  // An alpha value must be readable although it is dropped; parts after the fourth are ignored.
  if (!a || !b || !c || parts.slice(0, 4).some((part) => !parseArgument(part))) return undefined
  if (name.toLowerCase().startsWith('rgb')) return { r: toChannel(a), g: toChannel(b), b: toChannel(c) }
  // A hue without a unit counts as degrees; "-0.5turn" gives -180.
  const degrees = a.value * (degreesPerUnit[a.unit] ?? 1)
  return hslToRgb(degrees, clamp01(b.value / 100), clamp01(c.value / 100))
}

/** The contrast ratio of two colours as the accessibility guidelines define it. */
export function contrast(a: Rgb, b: Rgb): number {
  // Sorting puts the lighter one first, so the order of the arguments doesn't matter: black and
  // white give 1.05 / 0.05 = 21 either way.
  const [light, dark] = [luminance(a), luminance(b)].sort((x, y) => y - x) as [number, number]
  return (light + 0.05) / (dark + 0.05)
}

export function mix(from: Rgb, to: Rgb, share: number): Rgb {
  const channel = (a: number, b: number) => Math.round(a + (b - a) * share)
  return { r: channel(from.r, to.r), g: channel(from.g, to.g), b: channel(from.b, to.b) }
}

interface Argument {
  readonly value: number
  readonly unit: string
}

const degreesPerUnit: Readonly<Record<string, number>> = { deg: 1, grad: 0.9, rad: 180 / Math.PI, turn: 360 }

function parseArgument(text: string): Argument | undefined {
  const [, number = '', unit = ''] = /^([+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?)([a-z%]*)$/i.exec(text) ?? []
  const value = Number(number)
  // Number('') is 0, so the text itself is checked too; "1e999" matches but is infinite, and is
  // refused.
  return number && Number.isFinite(value) ? { value, unit: unit.toLowerCase() } : undefined
}

function toChannel({ value, unit }: Argument): number {
  return Math.min(255, Math.max(0, unit === '%' ? (value / 100) * 255 : value))
}

function parseHex(text: string): Rgb | undefined {
  const [, digits = ''] = /^#([0-9a-f]{3,8})$/i.exec(text) ?? []
  if (![3, 4, 6, 8].includes(digits.length)) return undefined
  // "#f80c" becomes "ff8800cc"; the channels are read up to the sixth digit, which leaves alpha
  // out.
  const wide = digits.length < 6 ? digits.replace(/./g, '$&$&') : digits
  const channel = (at: number) => Number.parseInt(wide.slice(at, at + 2), 16)
  return { r: channel(0), g: channel(2), b: channel(4) }
}

function hslToRgb(hue: number, saturation: number, lightness: number): Rgb {
  const reach = saturation * Math.min(lightness, 1 - lightness)
  const channel = (offset: number) => {
    // The remainder keeps the sign of a negative hue, hence the second round: -180 gives -6 for
    // red, then 6.
    const k = (((offset + hue / 30) % 12) + 12) % 12
    return 255 * (lightness - reach * Math.max(-1, Math.min(k - 3, 9 - k, 1)))
  }
  return { r: channel(0), g: channel(8), b: channel(4) }
}

function luminance({ r, g, b }: Rgb): number {
  const linear = (channel: number) => {
    const share = channel / 255
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
  }
  return 0.2126 * linear(r) + 0.7152 * linear(g) + 0.0722 * linear(b)
}

function clamp01(value: number): number {
  return Math.min(1, Math.max(0, value))
}
